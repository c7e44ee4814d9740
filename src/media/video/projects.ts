import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { copyFile, mkdir, open, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomically } from '../../base/atomic-file.js'
import { renameFile } from '../../base/rename-file.js'
import { messageOf } from '../../shared/message-of.js'
import type { VideoProjectSummary, VideoRenderFile, VideoRenderPiece } from '../../shared/video.js'
import { McpInputError } from '../../tools/server/tool-results.js'
import { checkComposeArgs, checkProjectXml } from './containment.js'
import { uniquePath } from './file-names.js'
import { normalizeProjectXml, projectCaptions, projectInfo, timelineSegments } from './project-file.js'
import { runOnProject } from './run.js'

export const ASPECTS = new Map([
  ['9:16', { width: 1080, height: 1920 }],
  ['16:9', { width: 1920, height: 1080 }],
  ['1:1', { width: 1080, height: 1080 }],
  ['4:5', { width: 1080, height: 1350 }],
])
export const PROJECT_FILE = 'project.mlt'
const PROJECT_ID_RE = /^v-\d{8}-[0-9a-f]{6}$/
const newProjectId = (createdAt: string) =>
  `v-${createdAt.slice(0, 10).replaceAll('-', '')}-${randomBytes(3).toString('hex')}`
/** A render is sent to the page in chunks of this size: a whole one would block every window. */
const PIECE_BYTES = 1024 * 1024

export const profileText = (width: number, height: number, fps = 30) =>
  `description=${width}x${height} ${fps}fps
frame_rate_num=${fps}
frame_rate_den=1
width=${width}
height=${height}
progressive=1
sample_aspect_num=1
sample_aspect_den=1
display_aspect_num=${width}
display_aspect_den=${height}
colorspace=709
`

const readText = (path: string) => readFile(path, 'utf8').catch(() => null)
const namesIn = async (folder: string) =>
  (await readdir(folder).catch(() => [])).filter((name) => !name.startsWith('.'))
const newestFirst = (one: { createdAt: string }, other: { createdAt: string }) =>
  String(other.createdAt).localeCompare(one.createdAt)

async function readMeta(dir: string): Promise<Pick<VideoProjectSummary, 'name' | 'aspect' | 'createdAt'>> {
  const { name, aspect, createdAt } = JSON.parse(await readFile(join(dir, 'project.json'), 'utf8'))
  return { name, aspect, createdAt }
}

const infoOf = async (dir: string, xml: string) =>
  projectInfo(xml, ASPECTS.get((await readMeta(dir)).aspect) ?? { width: 1080, height: 1920 })

/** The project file's text and facts; an input error before the first compose. */
export async function readProjectFile(dir: string) {
  const xml = await readText(join(dir, PROJECT_FILE))
  if (xml === null) throw new McpInputError('아직 project.mlt 가 없어요. video_compose 를 먼저 하세요.')
  return { xml, info: await infoOf(dir, xml) }
}

async function listRenders(dir: string): Promise<VideoRenderFile[]> {
  const files = (await namesIn(join(dir, 'renders'))).filter((name) => name.endsWith('.mp4'))
  const renders = files.map(async (file) => {
    const { size, mtime } = await stat(join(dir, 'renders', file))
    const preset = file.startsWith('preview') ? ('preview' as const) : ('final' as const)
    return { file, bytes: size, createdAt: mtime.toISOString(), preset }
  })
  return (await Promise.all(renders)).sort(newestFirst)
}

/** Has the engine open a project file; fails if it can't. */
function validateXml(melt: string, dir: string, file: string) {
  // Without `terminate_on_pause` melt waits forever at the end of a good file. Without `real_time=0` it now and then
  // waits for a full buffer that one frame never fills; the consumer that writes files starts at the first frame.
  const args = [file, 'out=0', '-consumer', 'null', 'terminate_on_pause=1', 'real_time=0']
  return runOnProject(melt, args, { cwd: dir, timeout: 30_000 })
}

/** Replaces the project file atomically, unless it refers to files outside or the engine cannot open it. */
async function saveXml(melt: string, dir: string, tmpFile: string, text: string) {
  const xml = normalizeProjectXml(text)
  checkProjectXml(xml, dir)
  await writeFile(tmpFile, xml)
  await validateXml(melt, dir, tmpFile)
  const info = await infoOf(dir, xml)
  const path = join(dir, PROJECT_FILE)
  if (existsSync(path)) await copyFile(path, `${path}.bak`)
  renameFile(tmpFile, path)
  return info
}

/** The video projects of all tasks, one folder each. */
export function createVideoProjects(projectsDir: string, { now = () => new Date() } = {}) {
  const lastSaves = new Map<string, Promise<unknown>>()
  const reserved = new Set<string>()

  function projectDir(id: unknown) {
    if (typeof id !== 'string' || !PROJECT_ID_RE.test(id)) {
      throw new McpInputError('project_id 가 올바르지 않아요. video_project_create 가 준 값을 쓰세요.')
    }
    const dir = join(projectsDir, id)
    if (!existsSync(join(dir, 'project.json'))) throw new McpInputError(`없는 프로젝트예요: ${id}`)
    return dir
  }

  /** Saves of one project run one after the other: they share the temporary file, and the recipe must match. */
  function saveInOrder<Value>(dir: string, save: (tmpFile: string) => Promise<Value>) {
    const tmpFile = join(dir, 'project.tmp.mlt')
    const start = () => save(tmpFile).finally(() => rm(tmpFile, { force: true }))
    const saved = (lastSaves.get(dir) ?? Promise.resolve()).then(start, start)
    lastSaves.set(dir, saved)
    return saved
  }

  async function describeProject(id: string): Promise<VideoProjectSummary> {
    const dir = projectDir(id)
    const xml = await readText(join(dir, PROJECT_FILE))
    const recipe = await readText(join(dir, 'recipe.json'))
    return {
      id,
      ...(await readMeta(dir)),
      info: xml === null ? null : await infoOf(dir, xml),
      segments: timelineSegments(xml ?? ''),
      captions: projectCaptions(xml ?? ''),
      recipe: recipe === null ? null : (JSON.parse(recipe).args ?? null),
      assets: await namesIn(join(dir, 'assets')),
      renders: await listRenders(dir),
    }
  }

  return {
    projectDir,
    describeProject,

    async createProject(name: string, aspect: string) {
      const size = ASPECTS.get(aspect)
      if (!size) throw new McpInputError(`aspect 는 ${[...ASPECTS.keys()].join(', ')} 중 하나예요.`)
      const createdAt = now().toISOString()
      const id = newProjectId(createdAt)
      const dir = join(projectsDir, id)
      for (const folder of ['assets', 'renders', 'inspect']) await mkdir(join(dir, folder), { recursive: true })
      await writeFile(join(dir, 'profile'), profileText(size.width, size.height))
      const meta = { name: name.slice(0, 100) || '이름 없는 영상', aspect, createdAt }
      await writeFile(join(dir, 'project.json'), JSON.stringify(meta, null, 2))
      return { id, dir, ...size }
    },

    async listProjects() {
      const projects: VideoProjectSummary[] = []
      for (const id of (await namesIn(projectsDir)).filter((name) => PROJECT_ID_RE.test(name))) {
        try {
          projects.push(await describeProject(id))
        } catch (error) {
          console.warn(`[video] ${id} 를 읽지 못했어요:`, messageOf(error))
        }
      }
      return projects.sort(newestFirst)
    },

    /** Builds the project file from melt's arguments, and keeps them as its recipe. */
    composeProject(melt: string, id: unknown, values: unknown) {
      const dir = projectDir(id)
      const args = checkComposeArgs(values)
      return saveInOrder(dir, async (tmpFile) => {
        const all = ['-profile', join(dir, 'profile'), ...args, '-consumer', `xml:${tmpFile}`]
        await runOnProject(melt, all, { cwd: dir, timeout: 60_000 })
        const info = await saveXml(melt, dir, tmpFile, await readFile(tmpFile, 'utf8'))
        writeFileAtomically(join(dir, 'recipe.json'), JSON.stringify({ args, savedAt: now().toISOString() }, null, 2))
        return info
      })
    },

    /** Replaces the project file, which no recipe describes from then on. */
    writeProject(melt: string, id: unknown, xml: unknown) {
      const dir = projectDir(id)
      if (typeof xml !== 'string' || !/<mlt\b/.test(xml)) throw new McpInputError('MLT XML 이 아니에요.')
      return saveInOrder(dir, async (tmpFile) => {
        const info = await saveXml(melt, dir, tmpFile, xml)
        await rm(join(dir, 'recipe.json'), { force: true })
        return info
      })
    },

    /** A free path for a file that is created later. No other caller receives it until it is released. */
    reservePath(folder: string, name: string) {
      const path = uniquePath(folder, name, reserved)
      reserved.add(path)
      return { path, release: () => reserved.delete(path) }
    },

    async readRender(id: string, file: string, start: number): Promise<VideoRenderPiece> {
      const dir = projectDir(id)
      if (!/^[^\\/]+\.mp4$/.test(file)) throw new McpInputError('결과 파일 이름이 올바르지 않아요.')
      const handle = await open(join(dir, 'renders', file))
      try {
        const { size } = await handle.stat()
        const bytes = new Uint8Array(Math.max(0, Math.min(PIECE_BYTES, size - start)))
        const { bytesRead } = await handle.read(bytes, 0, bytes.length, start)
        return { size, bytes: bytes.subarray(0, bytesRead) }
      } finally {
        await handle.close()
      }
    },
  }
}

export type VideoProjects = ReturnType<typeof createVideoProjects>
