import { existsSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, rm, rmdir, stat } from 'node:fs/promises'
import { tmpdir as systemTmpdir } from 'node:os'
import { join } from 'node:path'
import { DownloadError, downloadFile } from '../../base/download.js'
import { messageOf } from '../../shared/message-of.js'
import { CPU_ENCODER, type VideoEncoder } from '../../shared/video.js'
import type { Run } from './run.js'

const UNPACK_MS = 600_000
export const APP_BUNDLE = 'Shotcut.app'

const ENCODERS: Partial<Record<NodeJS.Platform, VideoEncoder[]>> = {
  // Without this pixel format it cannot allocate a frame.
  darwin: [{ vcodec: 'h264_videotoolbox', extra: ['pix_fmt=nv12'] }],
  win32: [
    { vcodec: 'h264_nvenc', extra: ['pix_fmt=yuv420p'] },
    { vcodec: 'h264_qsv', extra: ['pix_fmt=nv12'] },
    { vcodec: 'h264_amf', extra: ['pix_fmt=yuv420p'] },
  ],
}

/** With their names in the Windows registry. */
const FONT_FILES = {
  'Pretendard-Regular.otf': 'Pretendard Regular (OpenType)',
  'Pretendard-Bold.otf': 'Pretendard Bold (OpenType)',
}
const FONTS_KEY = 'HKCU\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Fonts'

export const logFailure = (error: unknown) => console.warn('[video] 설치 뒷정리 실패:', messageOf(error))

interface DownloadOptions {
  sha256: string
  fetchImpl: typeof fetch
  /** From 0 to 1; never called while the size is unknown. */
  onProgress(ratio: number): void
  signal?: AbortSignal
}

/** Downloads the engine's archive. A file with another digest is removed, and an empty digest refuses. */
export async function download(url: string, path: string, { sha256, fetchImpl, onProgress, signal }: DownloadOptions) {
  let response: Response | undefined
  try {
    await downloadFile(url, path, {
      expected: { algorithm: 'sha256', digest: sha256 },
      signal,
      fetch: async (...request) => {
        response = await fetchImpl(...request)
        return response
      },
      onProgress(received) {
        const total = Number(response?.headers.get('content-length'))
        if (total > 0) onProgress(Math.min(1, received / total))
      },
    })
  } catch (error) {
    if (!(error instanceof DownloadError) || !response) throw error
    if (!response.ok || !response.body) throw new Error(`엔진 다운로드 실패: HTTP ${response.status}`)
    if (error.code === 'mismatch') throw new Error('엔진 파일의 무결성 확인에 실패했어요. 다시 시도해 주세요.')
    throw error
  }
}

/** Copies the whole bundle out of the disk image: melt loads its frameworks and plug-ins. */
export async function extractDmg(image: string, target: string, exec: Run) {
  const mount = await mkdtemp(join(systemTmpdir(), 'wf-mlt-mnt-'))
  try {
    await exec('hdiutil', ['attach', '-nobrowse', '-readonly', '-noautoopen', '-mountpoint', mount, image])
    try {
      await exec('ditto', [join(mount, APP_BUNDLE), join(target, APP_BUNDLE)], { timeout: UNPACK_MS })
    } finally {
      await exec('hdiutil', ['detach', mount, '-force']).catch(logFailure)
    }
  } finally {
    await rmdir(mount).catch(logFailure)
  }
}

/** The tar of Windows reads zip archives. */
export async function extractZip(archive: string, target: string, exec: Run) {
  await exec('tar', ['-xf', archive, '-C', target], { timeout: UNPACK_MS })
}

interface FontOptions {
  platform: NodeJS.Platform
  fontsDir: string
  homedir: string
  env: NodeJS.ProcessEnv
  exec: Run
}

/** Installs the caption font for the user: melt takes only the family name of an installed font. */
export async function installFonts({ platform, fontsDir, homedir, env, exec }: FontOptions) {
  let folder = join(homedir, 'Library', 'Fonts')
  if (platform === 'win32') {
    if (!env.LOCALAPPDATA) throw new Error('LOCALAPPDATA 폴더를 찾지 못했어요.')
    folder = join(env.LOCALAPPDATA, 'Microsoft', 'Windows', 'Fonts')
  } else if (platform !== 'darwin') return
  await mkdir(folder, { recursive: true })
  for (const [file, name] of Object.entries(FONT_FILES)) {
    const target = join(folder, file)
    if (!existsSync(target)) await copyFile(join(fontsDir, file), target)
    if (platform === 'win32') await exec('reg', ['add', FONTS_KEY, '/v', name, '/t', 'REG_SZ', '/d', target, '/f'])
  }
}

interface EncoderOptions {
  melt: string
  platform: NodeJS.Platform
  exec: Run
  tmpdir: string
}

/** The first H.264 encoder that renders a test clip on this computer, hardware before the processor. */
export async function pickEncoder({ melt, platform, exec, tmpdir }: EncoderOptions) {
  for (const encoder of [...(ENCODERS[platform] ?? []), CPU_ENCODER]) {
    const file = join(tmpdir, `wf-mlt-probe-${process.pid}-${encoder.vcodec}.mp4`)
    const consumer = ['-consumer', `avformat:${file}`, `vcodec=${encoder.vcodec}`, ...encoder.extra, 'an=1']
    try {
      await exec(melt, ['-profile', 'vertical_hd_30', 'color:black', 'out=1', ...consumer], { timeout: 30_000 })
      if ((await stat(file)).size > 0) return encoder
    } catch {
      // Most computers lack most of these encoders.
    } finally {
      await rm(file, { force: true }).catch(logFailure)
    }
  }
  throw new Error('영상 인코더를 하나도 쓸 수 없어요.')
}
