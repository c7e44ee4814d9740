import { mkdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { childProcesses } from '../../base/child-processes.js'
import { renameFile } from '../../base/rename-file.js'
import type { VideoEncoder, VideoProjectInfo } from '../../shared/video.js'
import { McpInputError } from '../../tools/server/tool-results.js'
import type { ReadyEngine } from './engine.js'
import { safeName } from './file-names.js'
import type { JobRunner, Report } from './job-runner.js'
import { probe } from './probe.js'
import { PROJECT_FILE, readProjectFile, type VideoProjects } from './projects.js'
import { runMelt } from './run-melt.js'

const PRESETS = {
  preview: { scale: 0.5, bitRate: '2M' },
  final: { scale: 1, bitRate: '10M' },
}
type Preset = keyof typeof PRESETS

interface VideoRenderResult {
  projectId: string
  preset: Preset
  file: string
  /** The file's full path. */
  output: string
  seconds: number
  megabytes: number
}

/** How much shorter than its project a complete render may be. */
const LENGTH_TOLERANCE_S = 0.2

const oneDecimal = (value: number) => Math.round(value * 10) / 10

/** The consumer's properties. By default melt uses 25 frames a second, non-square pixels and interlacing. */
export function renderProperties(info: VideoProjectInfo, preset: Preset, { vcodec, extra }: VideoEncoder) {
  const { scale, bitRate } = PRESETS[preset]
  const even = (size: number) => Math.max(2, Math.round((size * scale) / 2) * 2)
  return [
    `width=${even(info.width)}`,
    `height=${even(info.height)}`,
    `frame_rate_num=${info.fpsNum}`,
    `frame_rate_den=${info.fpsDen}`,
    'sample_aspect_num=1',
    'sample_aspect_den=1',
    `vcodec=${vcodec}`,
    ...extra,
    `vb=${bitRate}`,
    'acodec=aac',
    'ab=192k',
    'real_time=-4',
    'progressive=1',
  ]
}

/** Starts rendering a project to an MP4 as a job. The file is moved to the renders only when it is complete. */
export async function startRender(
  { engine, jobs, projects, now }: { engine: ReadyEngine; jobs: JobRunner; projects: VideoProjects; now(): Date },
  { project_id, preset = 'final', name }: Record<string, unknown>,
) {
  const dir = projects.projectDir(project_id)
  if (preset !== 'preview' && preset !== 'final') throw new McpInputError('preset 은 preview 나 final 이에요.')
  const { info } = await readProjectFile(dir)
  const projectId = basename(dir)
  const properties = renderProperties(info, preset, engine.encoder)
  await mkdir(join(dir, 'renders'), { recursive: true })
  const time = now().toISOString().slice(11, 19).replaceAll(':', '')
  const output = projects.reservePath(join(dir, 'renders'), `${safeName(name || `${preset}-${time}`)}.mp4`)

  const render = async (report: Report, signal: AbortSignal): Promise<VideoRenderResult> => {
    report({ stage: '렌더링', percent: 0 })
    // This folder is deleted with the app, even after a crash.
    const work = childProcesses.makeTemporaryFolder('.render-', dir)
    try {
      const partial = join(work.path, 'render.mp4')
      const args = [join(dir, PROJECT_FILE), '-consumer', `avformat:${partial}`, ...properties]
      await runMelt({ melt: engine.melt, args, cwd: dir, signal, onProgress: ({ percent }) => report({ percent }) })
      const { format } = await probe(engine, partial)
      const seconds = Number(format?.duration)
      // When melt is terminated from outside, it exits with 0 and leaves a short file that plays.
      if (!(seconds >= (info.seconds ?? 0) - LENGTH_TOLERANCE_S)) throw new Error('렌더링이 끝까지 되지 않았어요.')
      renameFile(partial, output.path)
      const facts = { seconds: oneDecimal(seconds), megabytes: oneDecimal(Number(format?.size) / 1e6) }
      return { projectId, preset, file: basename(output.path), output: output.path, ...facts }
    } finally {
      work.remove()
    }
  }

  const job = jobs.start(`렌더링 ${preset}`, (...values) => render(...values).finally(output.release), { projectId })
  return { job, info }
}
