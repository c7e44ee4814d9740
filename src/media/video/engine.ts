/*
 * Tells whether the rendering engine is usable on this computer and installs it on request.
 * Readiness is not kept in memory: `status` derives it from the disk on each call, from a manifest
 * that names an encoder and a melt program beside it. `install` builds everything in a sibling
 * `.partial` folder, in the order download, unpack, trial start, fonts, encoder, manifest, and
 * swaps that folder in at the end. A failure before the swap therefore leaves the earlier folder
 * as it was.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { homedir as systemHomedir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { childProcesses } from '../../base/child-processes.js'
import { renameDownload } from '../../base/rename-file.js'
import { singleFlight } from '../../base/single-flight.js'
import { VIDEO_ENGINE_RELEASE } from '../../shared/product-constants.js'
import { ENGINE_FOLDER, ENGINE_VERSION, FONT_FAMILY, type VideoEncoder } from '../../shared/video.js'
import { APP_BUNDLE, download, extractDmg, extractZip, installFonts, logFailure, pickEncoder } from './install-steps.js'
import type { Report } from './job-runner.js'
import { run } from './run.js'

/**
 * Written as the last file of an install, so a folder without it counts as not installed.
 */
const MANIFEST = 'ENGINE.json'

const ASSETS = {
  macos: { file: `shotcut-macos-${ENGINE_VERSION}.dmg`, extract: extractDmg },
  win64: { file: `shotcut-win64-${ENGINE_VERSION}.zip`, extract: extractZip },
  winArm: { file: `shotcut-win_ARM-${ENGINE_VERSION}.zip`, extract: extractZip },
}

export interface ReadyEngine {
  ready: true
  supported: boolean
  version: string
  dir: string
  melt: string
  ffmpeg: string
  ffprobe: string
  encoder: VideoEncoder
  fontFamily: string
}
export type VideoEngineStatus = ReadyEngine | { ready: false; supported: boolean; version: string }

/** The release asset for a computer; null where the engine has no build. */
export function assetFor(platform: NodeJS.Platform, arch: string): keyof typeof ASSETS | null {
  // The processor matters only on Windows, since both kinds of Mac get the same disk image.
  if (platform === 'darwin') return 'macos'
  if (platform !== 'win32') return null
  return arch === 'x64' ? 'win64' : arch === 'arm64' ? 'winArm' : null
}

export const engineDir = (userData: string) => join(userData, ENGINE_FOLDER)

/** The name of the archive's top folder is not relied on. */
function findMeltDir(folder: string, levelsLeft = 2): string | null {
  // The folder itself is checked before its children, down to two levels below the start.
  // `Any/bin/melt.exe` is found by visiting the start with 2 levels left, `Any` with 1 and `bin`
  // with 0.
  if (existsSync(join(folder, 'melt.exe'))) return folder
  if (levelsLeft === 0 || !existsSync(folder)) return null
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const found = entry.isDirectory() && findMeltDir(join(folder, entry.name), levelsLeft - 1)
    if (found) return found
  }
  return null
}

/** The folder of the programs in an engine folder; null without melt. On Linux it is the folder itself. */
export function binariesIn(folder: string, platform: NodeJS.Platform) {
  const isWindows = platform === 'win32'
  const bundle = join(folder, APP_BUNDLE, 'Contents', 'MacOS')
  const place = isWindows ? findMeltDir(folder) : platform === 'darwin' ? bundle : folder
  if (!place) return null
  const path = (name: string) => join(place, isWindows ? `${name}.exe` : name)
  // The presence of melt alone decides the result, and the other two programs are taken to lie
  // next to it.
  return existsSync(path('melt')) ? { melt: path('melt'), ffmpeg: path('ffmpeg'), ffprobe: path('ffprobe') } : null
}

/**
 * Returns null for a missing file, broken JSON or a manifest without an encoder, as reading a
 * property of undefined throws inside the `try` too. All of these make `status` report the engine
 * as not ready, which lets `install` replace it.
 */
function readEncoder(folder: string): VideoEncoder | null {
  try {
    const { encoder } = JSON.parse(readFileSync(join(folder, MANIFEST), 'utf8'))
    return typeof encoder.vcodec === 'string' && Array.isArray(encoder.extra) ? encoder : null
  } catch {
    return null
  }
}

/** Detects the video engine on this computer, and installs it on request. One instance serves all tasks. */
export function createVideoEngine(
  userData: string,
  {
    platform = process.platform,
    arch = process.arch as string,
    release = VIDEO_ENGINE_RELEASE,
    fetchImpl = fetch,
    exec = run,
    fontsDir = fileURLToPath(new URL('../../fonts', import.meta.url)),
    homedir = systemHomedir(),
    env = process.env,
  } = {},
) {
  const dir = engineDir(userData)
  const asset = assetFor(platform, arch)
  const remove = (folder: string) => rm(folder, { recursive: true, force: true })

  function status(): VideoEngineStatus {
    const facts = { supported: asset !== null, version: ENGINE_VERSION }
    const encoder = readEncoder(dir)
    // Without a manifest the search through the folders is skipped.
    const programs = encoder && binariesIn(dir, platform)
    if (!encoder || !programs) return { ready: false, ...facts }
    return { ready: true, ...facts, dir, ...programs, encoder, fontFamily: FONT_FAMILY }
  }

  async function install({ onProgress = () => {}, signal }: { onProgress?: Report; signal?: AbortSignal } = {}) {
    const before = status()
    if (before.ready) return before
    if (!asset) throw new Error('이 컴퓨터에서는 영상 편집 엔진을 쓸 수 없어요.')
    const { file, extract } = ASSETS[asset]
    const source = `${release.url}/${file}`
    const sha256 = release.sha256[asset]
    const partial = `${dir}.partial`
    // Holds the archive and the encoder trials, apart from the folder that becomes the engine, and
    // is removed on success and failure alike.
    const work = childProcesses.makeTemporaryFolder('wf-mlt-')
    try {
      const archive = join(work.path, file)
      // The download fills the first 80 percent of the bar: a ratio of 0.5 is shown as 40.
      const reportDownload = (ratio: number) => onProgress({ stage: '엔진 받기', percent: Math.round(ratio * 80) })
      // Shows the stage at once, because the downloader reports nothing while the size is unknown.
      reportDownload(0)
      await download(source, archive, { sha256, fetchImpl, signal, onProgress: reportDownload })

      onProgress({ stage: '엔진 풀기', percent: 82 })
      // Leftovers of an interrupted install would otherwise mix with the new files.
      await remove(partial)
      await mkdir(partial, { recursive: true })
      await extract(archive, partial, exec)
      const melt = binariesIn(partial, platform)?.melt
      if (!melt) throw new Error('엔진 파일에서 melt 를 찾지 못했어요.')
      // A trial start, so that a melt that cannot run here ends the install while the old folder
      // still exists.
      await exec(melt, ['--version'], { timeout: 30_000 })

      onProgress({ stage: '글꼴 설치', percent: 90 })
      // The fonts go to the user's font folder, not to the partial one, so a later failure does
      // not take them back.
      await installFonts({ platform, fontsDir, homedir, env, exec })
      onProgress({ stage: '인코더 확인', percent: 94 })
      const encoder = await pickEncoder({ melt, platform, exec, tmpdir: work.path })

      const manifest = { version: ENGINE_VERSION, source, sha256, encoder, installedAt: new Date().toISOString() }
      await writeFile(join(partial, MANIFEST), JSON.stringify(manifest, null, 2))
      // The old folder goes only now that the new one is complete. It must go first, since a
      // rename does not replace a folder with content. The partial folder is a sibling, which
      // keeps the rename on one volume.
      await remove(dir)
      await renameDownload(partial, dir)
    } catch (error) {
      // A failed cleanup is only logged, so that the caller sees the error that stopped the
      // install.
      await remove(partial).catch(logFailure)
      throw error
    } finally {
      work.remove()
    }
    onProgress({ stage: '준비 완료', percent: 100 })
    // Read back from the disk, so the result is what later calls will find as well.
    return status()
  }

  // Overlapping runs would delete and fill the same partial folder.
  return { dir, status, install: singleFlight(install) }
}

export type VideoEngine = ReturnType<typeof createVideoEngine>
