import { cpSync, existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { CPU_ENCODER, ENGINE_FOLDER, ENGINE_VERSION, PROJECTS_FOLDER } from '../../src/shared/video.js'

export const SAMPLE_PROJECT_ID = 'v-20261124-c4ea01'

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))
const onPath = (name: string) =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .map((folder) => join(folder, name))
    .find(existsSync)

/** The engine has no build for Linux; there the installed programs are linked into an engine folder. */
function linkEngine(folder: string) {
  const programs = ['melt', 'ffmpeg', 'ffprobe'].flatMap((name) => {
    const path = onPath(name)
    return path ? [{ name, path }] : []
  })
  if (process.platform !== 'linux' || programs.length < 3 || existsSync(join(folder, 'ENGINE.json'))) return
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(join(folder, 'fonts'), { recursive: true })
  for (const { name, path } of programs) symlinkSync(path, join(folder, name))
  for (const font of ['Pretendard-Regular.otf', 'Pretendard-Bold.otf']) {
    cpSync(createRequire(import.meta.url).resolve(`pretendard/dist/public/static/${font}`), join(folder, 'fonts', font))
  }
  writeFileSync(join(folder, 'ENGINE.json'), JSON.stringify({ version: ENGINE_VERSION, encoder: CPU_ENCODER }, null, 2))
}

/** Gives a data folder what the sample's video editor needs: an engine, and one project to begin with. */
export function prepareSampleVideo(userDataDir: string) {
  linkEngine(join(userDataDir, ENGINE_FOLDER))
  const project = join(userDataDir, PROJECTS_FOLDER, SAMPLE_PROJECT_ID)
  if (!existsSync(project)) {
    // Without a filter, some versions of Node on Windows fail at folders with Korean names.
    const options = { recursive: true, filter: () => true }
    cpSync(here('./files'), join(project, 'assets'), options)
    cpSync(here('./project'), project, options)
  }
  return project
}
