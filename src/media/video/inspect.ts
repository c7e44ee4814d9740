/*
 * Turns moments of a project or of one clip into a single tiled picture with a caption. Both kinds
 * are reduced to the same interface of length, frame grabbing and extra text, so that choosing
 * times and tiling work alike for both. The times are settled first, then each is grabbed into a
 * numbered file by melt or ffmpeg, and ffmpeg joins the files into a sheet. For a clip, two more
 * ffmpeg passes then look for jumps and freezes.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../shared/message-of.js'
import { imageResult, McpInputError } from '../../tools/server/tool-results.js'
import type { ReadyEngine } from './engine.js'
import { inside, uniquePath } from './file-names.js'
import { probe } from './probe.js'
import { PROJECT_FILE, readProjectFile } from './projects.js'
import { run, runOnProject } from './run.js'

export const MAX_INSPECT_FRAMES = 12
const MAX_COLUMNS = 6
const DEFAULT_SECONDS = 6
const GRAB_MS = 30_000

/** What is inspected: the edited project, or one of its clips. */
interface Subject {
  seconds: number
  /**
   * May succeed without writing a picture, so the caller checks whether the file exists.
   */
  grab(time: number, picture: string): Promise<unknown>
  detail(): Promise<string>
}

/** The times to inspect: those requested, else a series over the whole length. */
export function inspectionTimes(seconds: number, times: unknown, every: unknown): number[] {
  // Requested times win over `every`, and an empty list counts as no request.
  const wanted: unknown[] = Array.isArray(times) ? [...times] : []
  if (wanted.length === 0) {
    // An unknown length, be it 0 or NaN, is treated as 6 seconds.
    const length = seconds > 0 ? seconds : DEFAULT_SECONDS
    // Six steps by default, but none under half a second: 12 seconds give 0, 2, 4, 6, 8 and 10,
    // while 1.5 seconds give 0, 0.5 and 1.
    const step = typeof every === 'number' && every > 0 ? every : Math.max(0.5, length / 6)
    // Slightly below the length: by rounding, six sixths of it may be slightly less than the whole.
    for (let index = 0; index < MAX_INSPECT_FRAMES && index * step < length - 1e-9; index += 1) {
      wanted.push(Math.round(index * step * 10) / 10)
    }
  }
  // Negative times and anything but finite numbers are dropped without notice, numeric strings
  // included. It is an error only if nothing remains.
  const usable = wanted.filter((time): time is number => Number.isFinite(time) && Number(time) >= 0)
  if (usable.length === 0) throw new McpInputError('볼 시각이 없어요.')
  // Requested times keep their order, and those after the twelfth are cut.
  return usable.slice(0, MAX_INSPECT_FRAMES)
}

/**
 * Starts and ends are paired by position. A freeze that lasts to the end of the clip logs no end,
 * so starts 1 and 5 with the single end 2 give 1 to 2 and 5 to null.
 */
export function parseDetections(sceneLog: string, freezeLog: string) {
  const numbers = (log: string, pattern: RegExp) => [...log.matchAll(pattern)].map(([, digits]) => Number(digits))
  const ends = numbers(freezeLog, /freeze_end: *([\d.]+)/g)
  return {
    scenes: numbers(sceneLog, /pts_time:([\d.]+)/g),
    freezes: numbers(freezeLog, /freeze_start: *([\d.]+)/g).map((start, index) => ({
      start,
      end: ends[index] ?? null,
    })),
  }
}

async function describeDefects({ ffmpeg }: ReadyEngine, clip: string) {
  // The filters report through the log, which needs the level `info`, and the video itself is
  // discarded. A failed pass yields its message as the log instead of rejecting, so the pictures
  // are still returned.
  const detect = (filter: string) =>
    run(ffmpeg, ['-v', 'info', '-i', clip, '-vf', filter, '-an', '-f', 'null', '-'], { timeout: 60_000 }).then(
      ({ stdout, stderr }) => stdout + stderr,
      messageOf,
    )
  // A jump is a frame whose scene score exceeds 0.35, and a freeze must last at least half a
  // second.
  const logs = await Promise.all([
    detect("select='gt(scene,0.35)',metadata=print"),
    detect('freezedetect=n=0.003:d=0.5'),
  ])
  const { scenes, freezes } = parseDetections(...logs)
  const jumps = scenes.map((time) => `${time.toFixed(2)}초`).join(', ')
  const stills = freezes.map(({ start, end }) => `${start.toFixed(2)}~${end?.toFixed(2) ?? '끝'}초`).join(', ')
  return `\n장면 튐: ${jumps || '없음'}\n멈춘 구간: ${stills || '없음'}`
}

async function projectSubject({ melt }: ReadyEngine, dir: string): Promise<Subject> {
  const { fpsNum, fpsDen, frames, seconds } = (await readProjectFile(dir)).info
  return {
    seconds: seconds ?? 0,
    grab(time, picture) {
      // At 30000/1001 frames per second, 2 seconds are frame 60 (59.94 rounded). The last frame is
      // the limit, 299 of 300, so a time past the end shows that frame, unlike for a clip.
      const frame = Math.min(Math.round((time * fpsNum) / fpsDen), (frames ?? 1) - 1)
      const consumer = ['-consumer', `avformat:${picture}`, 'vcodec=png', 'an=1']
      // Equal `in` and `out` points render just this one frame.
      const values = [join(dir, PROJECT_FILE), `in=${frame}`, `out=${frame}`, ...consumer]
      return runOnProject(melt, values, { cwd: dir, timeout: GRAB_MS })
    },
    detail: async () => '',
  }
}

async function clipSubject(engine: ReadyEngine, dir: string, target: unknown): Promise<Subject> {
  // Refuses a path outside the project before the file is looked at.
  const clip = inside(dir, target)
  if (!existsSync(clip)) throw new McpInputError(`없는 파일이에요: ${target}`)
  // A file without a duration gives NaN here, which `inspectionTimes` replaces with its default
  // length.
  return {
    seconds: Number((await probe(engine, clip)).format?.duration),
    grab: (time, picture) =>
      run(engine.ffmpeg, ['-v', 'error', '-y', '-ss', String(time), '-i', clip, '-frames:v', '1', picture], {
        timeout: GRAB_MS,
      }),
    detail: () => describeDefects(engine, clip),
  }
}

/** Writes one picture for each time and the sheet of them all. Times beyond a clip's end have no picture. */
async function grabFrames(engine: ReadyEngine, dir: string, subject: Subject, times: number[], signal: AbortSignal) {
  const folder = uniquePath(join(dir, 'inspect'), String(Date.now()))
  await mkdir(folder, { recursive: true })
  const shown: number[] = []
  for (const time of times) {
    if (signal.aborted) throw new Error('검사를 멈췄어요.')
    // Numbered by the pictures that exist, not by the times tried: ffmpeg reads `%03d.png` as a
    // sequence, and a gap would end it early.
    const picture = join(folder, `${String(shown.length + 1).padStart(3, '0')}.png`)
    await subject.grab(time, picture)
    if (existsSync(picture)) shown.push(time)
  }
  if (shown.length === 0) throw new McpInputError('볼 시각이 없어요.')
  const columns = Math.min(shown.length, MAX_COLUMNS)
  // Eight pictures give 6 columns and 2 rows. Each is 270 pixels wide, with the height kept in
  // proportion and even.
  const layout = `scale=270:-2,tile=${columns}x${Math.ceil(shown.length / columns)}`
  const values = [
    '-v',
    'error',
    '-y',
    '-framerate',
    '1',
    '-i',
    '%03d.png',
    '-vf',
    layout,
    '-frames:v',
    '1',
    'sheet.png',
  ]
  // Runs inside the folder, since the picture and sheet names are relative.
  await run(engine.ffmpeg, values, { cwd: folder, timeout: GRAB_MS })
  return { sheet: join(folder, 'sheet.png'), shown }
}

/** Shows many times of a clip or of the project in one picture; for a clip also where it jumps or freezes. */
export async function inspect(
  engine: ReadyEngine,
  dir: string,
  { target, times, every }: Record<string, unknown>,
  signal: AbortSignal,
) {
  const subject = await (target === 'project' ? projectSubject(engine, dir) : clipSubject(engine, dir, target))
  const { sheet, shown } = await grabFrames(
    engine,
    dir,
    subject,
    inspectionTimes(subject.seconds, times, every),
    signal,
  )
  const text = `${target} 화면 ${shown.length}장(왼쪽 위부터): ${shown.map((time) => `${time}초`).join(', ')}`
  return imageResult(text + (await subject.detail()), await readFile(sheet, 'base64'))
}
