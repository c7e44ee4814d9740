import { existsSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { join, win32 } from 'node:path'
import { Transform } from 'node:stream'
import { DownloadError, downloadFile, fetchOk } from '../base/download.js'
import { renameDownload } from '../base/rename-file.js'
import { runProgram } from '../base/run-program.js'
import { buildCliEnv } from '../sessions/child-environment.js'
import { compareSemver, parseSemver, SKIP } from '../sessions/executables/versions.js'
import { CODEX_REGISTRY, RELEASES } from '../shared/product-constants.js'
import { fieldsOf } from '../shared/read-value.js'

export interface UpdateOptions {
  /** The vendor's managed folder. */
  dir: string
  /** The version that a session would run now; a download must be newer. */
  currentVersion?: string | null
  /** The versions that sessions run on. Called when old folders are removed, which may be minutes later. */
  keep?(): readonly string[]
  /** Replaces the vendor's release address. */
  channel?: string
  platform?: string
  arch?: string
  env?: NodeJS.ProcessEnv
}

export type UpdateResult =
  | { status: 'disabled' | 'unsupported' }
  | { status: 'skipped' | 'current'; version: string }
  | { status: 'installed'; version: string; command: string }

const PLATFORM_KEYS = ['darwin-arm64', 'darwin-x64', 'win32-x64', 'win32-arm64']
const REQUEST_MS = 30_000
const BAD_VERSION = '최신 버전 응답이 올바르지 않아요'

const get = (url: string) => fetchOk(url, { signal: AbortSignal.timeout(REQUEST_MS) })
const getJson = async (url: string) => fieldsOf(await (await get(url)).json())
const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0
const remove = (path: string) => rm(path, { recursive: true, force: true })

function platformOf({ platform = process.platform, arch = process.arch }: UpdateOptions) {
  const key = PLATFORM_KEYS.find((known) => known === `${platform}-${arch}`)
  return { key, suffix: platform === 'win32' ? '.exe' : '' }
}

/** The reason why the newest version needn't be downloaded; null when it should be. */
function reasonToSkip({ dir, currentVersion }: UpdateOptions, version: string): UpdateResult | null {
  const [newest, current] = [parseSemver(version), parseSemver(currentVersion)]
  if (!newest) throw new Error(BAD_VERSION)
  if (existsSync(join(dir, SKIP + version))) return { status: 'skipped', version }
  return current && compareSemver(newest, current) <= 0 ? { status: 'current', version } : null
}

/**
 * `fill` puts the files into a staging folder. The executable that it names is tried, and only then is its folder renamed to
 * the version: whatever the resolver finds under a version's name is complete and verified.
 */
export async function installVersion(
  vendor: string,
  { dir, currentVersion, keep }: UpdateOptions,
  version: string,
  fill: (staging: string) => Promise<{ folder: string; executable: string }>,
): Promise<UpdateResult> {
  await mkdir(dir, { recursive: true })
  const staging = await mkdtemp(join(dir, '.tmp-'))
  try {
    const { folder, executable } = await fill(staging)
    const env = buildCliEnv(vendor, { DISABLE_AUTOUPDATER: '1' })
    const { code, stdout } = await runProgram(join(folder, executable), ['--version'], { env, timeoutMs: 10_000 })
    if (code !== 0 || !stdout.match(/\d+\.\d+\.\d+/g)?.includes(version)) {
      throw new Error(`받은 실행 파일이 ${version} 을 알리지 않아요`)
    }
    await remove(join(dir, version))
    await renameDownload(folder, join(dir, version))
    // A running session still starts other files in its executable's folder.
    const kept = [version, currentVersion, ...(keep?.() ?? [])]
    const old = (await readdir(dir)).filter((name) => !kept.includes(name) && !name.startsWith(SKIP))
    await Promise.allSettled(old.map((name) => remove(join(dir, name))))
    return { status: 'installed', version, command: join(dir, version, executable) }
  } finally {
    await remove(staging)
  }
}

async function readManifest(url: string, key: string) {
  const { binary, checksum, size } = fieldsOf(fieldsOf((await getJson(url)).platforms)[key])
  const isFileName = typeof binary === 'string' && /^[\w.-]+$/.test(binary)
  if (!isFileName || typeof checksum !== 'string' || !/^[0-9a-f]{64}$/.test(checksum) || !isSize(size)) {
    throw new Error(`manifest 에 ${key} 항목이 올바르지 않아요`)
  }
  return { binary, expected: { algorithm: 'sha256', digest: checksum, size } as const }
}

/** Node 20 has no built-in zstd. */
async function createZstdStream() {
  const { Decompress } = await import('fzstd')
  const decompressor = new Decompress((chunk) => stream.push(Buffer.from(chunk)))
  function feed(chunk: Uint8Array, isLast: boolean, next: (error?: Error) => void) {
    try {
      decompressor.push(chunk, isLast)
    } catch (cause) {
      return next(new Error('받은 파일의 압축을 풀지 못했어요', { cause }))
    }
    next()
  }
  const stream = new Transform({
    transform: (chunk, _encoding, next) => feed(chunk, false, next),
    flush: (next) => feed(new Uint8Array(), true, next),
  })
  return stream
}

/** Downloads the newest Claude Code from its release channel. */
export async function updateClaudeRuntime(options: UpdateOptions): Promise<UpdateResult> {
  const { channel = RELEASES, env = process.env } = options
  if (env.DISABLE_AUTOUPDATER) return { status: 'disabled' }
  const { key, suffix } = platformOf(options)
  if (!key) return { status: 'unsupported' }
  const version = (await (await get(`${channel}/latest`)).text()).trim()
  const skip = reasonToSkip(options, version)
  if (skip) return skip

  const [plain, packed] = await Promise.all([
    readManifest(`${channel}/${version}/manifest.json`, key),
    readManifest(`${channel}/${version}/manifest.zst.json`, key),
  ])
  return installVersion('claude', options, version, async (folder) => {
    const executable = `claude${suffix}`
    const file = join(folder, executable)
    await downloadFile(`${channel}/${version}/${key}/${packed.binary}`, file, {
      expected: packed.expected,
      unpack: { stream: await createZstdStream(), expected: plain.expected },
    }).catch((error) => {
      const isMismatch = error instanceof DownloadError && error.code === 'mismatch'
      throw isMismatch ? new Error('받은 파일의 체크섬이 manifest 와 달라요') : error
    })
    await chmod(file, 0o755)
    return { folder, executable }
  })
}

/** Uses the system's own archiver, never one from the search path: it refuses entries that leave the folder. */
async function extract(archive: string, folder: string) {
  const windowsTar = () => win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe')
  const tar = process.platform === 'win32' ? windowsTar() : '/usr/bin/tar'
  await mkdir(folder)
  const { code, failure, stderr } = await runProgram(tar, ['-xzf', archive, '-C', folder], { timeoutMs: 120_000 })
  if (code !== 0) throw new Error(`받은 패키지를 풀지 못했어요: ${failure?.message ?? stderr.trim().slice(0, 200)}`)
}

/** Downloads the newest Codex from the package registry. */
export async function updateCodexRuntime(options: UpdateOptions): Promise<UpdateResult> {
  const { channel = CODEX_REGISTRY, env = process.env } = options
  if (env.DISABLE_AUTOUPDATER) return { status: 'disabled' }
  const { key, suffix } = platformOf(options)
  if (!key) return { status: 'unsupported' }
  const release = await getJson(`${channel}/${key}`)
  const tagged = String(release.version)
  if (!tagged.endsWith(`-${key}`)) throw new Error(BAD_VERSION)
  const version = tagged.slice(0, -key.length - 1)
  const skip = reasonToSkip(options, version)
  if (skip) return skip

  const { integrity, tarball, unpackedSize } = fieldsOf(release.dist)
  const digest = /^sha512-([A-Za-z0-9+/]{86}==)$/.exec(String(integrity))?.[1]
  const url = `${channel}/-/codex-${tagged}.tgz`
  if (!digest || tarball !== url || !isSize(unpackedSize)) {
    throw new Error(`레지스트리의 ${key} 배포 정보가 올바르지 않아요`)
  }
  return installVersion('codex', options, version, async (staging) => {
    const archive = join(staging, 'codex.tgz')
    // The registry publishes no archive size, and no archive is larger than its content.
    const expected = { algorithm: 'sha512', encoding: 'base64', digest, maxBytes: unpackedSize } as const
    await downloadFile(url, archive, { expected })
    await extract(archive, join(staging, 'out'))
    await remove(archive)
    const folder = join(staging, 'out', 'package', 'vendor')
    const executable = (await readdir(folder).catch(() => []))
      .map((triple) => join(triple, 'bin', `codex${suffix}`))
      .find((path) => existsSync(join(folder, path)))
    if (!executable) throw new Error('받은 패키지에 Codex 실행 파일이 없어요')
    return { folder, executable }
  })
}
