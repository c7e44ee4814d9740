import { existsSync, readdirSync } from 'node:fs'
import { homedir as userHome } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { ChosenBinary, VendorBinary } from '../../shared/diagnosis.js'
import { buildCliEnv, type Environment } from '../child-environment.js'
import { executableTrials, type Trial } from './executable-trials.js'
import { compareSemver, parseSemver, usableVersions, type Version } from './versions.js'

/** The oldest installed Codex whose app server the driver can talk to. */
export const CODEX_MIN_VERSION = '0.154.0'
/** The oldest installed programs that work with the drivers. The Claude Agent SDK refuses older ones. */
const OLDEST = { claude: '2.1.326', codex: CODEX_MIN_VERSION, opencode: null }

export type ExecutableVendor = 'claude' | 'codex' | 'opencode'

export interface VendorBinaryOptions {
  /** The variables that contain the paths of executables and folders. */
  env?: Readonly<Record<string, string | undefined>>
  /** The environment in which the executable will run. */
  checkEnv?: Environment
  /** OpenCode: a path that the user chose. */
  binPath?: string | null
  appRoot?: string
  platform?: string
  arch?: string
  homedir?: string
  /** Check only what is shipped with the app. */
  forceBundled?: boolean
  /** What is shipped in a Store package can't be started by an agent's shell, and on some computers not even by the app. */
  isStorePackage?: boolean
  existsSync?: (path: string) => boolean
  readdirSync?: (path: string) => string[]
  canRun?: (command: string, checkEnv: Environment) => boolean | Trial
}

type Candidate = Pick<ChosenBinary, 'command' | 'source' | 'label'> & { version?: string }

export const APP_ROOT = fileURLToPath(new URL('../../..', import.meta.url))
const NOT_STARTING = '이 환경에서 실행 파일이 시작하지 못해요'

export const VENDOR_FILES = {
  claude: {
    variable: 'CLAUDE_CODE_EXECUTABLE',
    /** The variable with the folder of the executables that the app has downloaded. */
    runtimes: 'WRENFIELD_CLAUDE_RUNTIME',
    labels: { cli: 'Claude Code', managed: '앱이 받은 Claude', bundled: '앱 내장 Claude' },
    packageFolder: '@anthropic-ai/claude-agent-sdk',
  },
  codex: {
    variable: 'CODEX_PATH',
    runtimes: 'WRENFIELD_CODEX_RUNTIME',
    labels: { cli: 'Codex CLI', managed: '앱이 받은 Codex', bundled: '앱 내장 Codex' },
    packageFolder: '@openai/codex',
  },
} as const

/** Finds the executables of a vendor, by priority, and records every path it checked. */
function findCandidates(vendor: ExecutableVendor, options: VendorBinaryOptions) {
  const { env = process.env, binPath, appRoot = APP_ROOT, homedir = userHome(), forceBundled = false } = options
  const { platform = process.platform, arch = process.arch } = options
  const exists = options.existsSync ?? existsSync
  const checkedPaths: string[] = []
  const firstOf = (paths: (string | null | undefined)[]) => {
    const named = paths.filter((path): path is string => Boolean(path))
    return named.find((path) => {
      checkedPaths.push(path)
      return exists(path)
    })
  }
  const foldersIn = (folder: string): string[] => {
    try {
      return (options.readdirSync ?? readdirSync)(folder)
    } catch {
      return []
    }
  }
  const executable = (name: string) => (platform === 'win32' ? `${name}.exe` : name)
  const inHome = (...parts: string[]) => join(homedir, ...parts)

  if (vendor === 'opencode') {
    const folders = [
      inHome('.opencode', 'bin'),
      inHome('.local', 'bin'),
      inHome('.homebrew', 'bin'),
      inHome('.bun', 'bin'),
      ...(platform === 'win32'
        ? [join(env.ProgramData ?? 'C:\\ProgramData', 'chocolatey', 'bin'), inHome('scoop', 'shims')]
        : ['/opt/homebrew/bin', '/usr/local/bin']),
      // Version managers have folders of their own.
      ...(options.checkEnv?.PATH ?? env.PATH ?? '')
        .split((platform === 'win32' ? win32 : posix).delimiter)
        .filter(Boolean),
    ]
    // The second major version may be installed under a separate name, without the first.
    const installed = ['opencode', 'opencode2'].flatMap((name) =>
      folders.map((folder) => join(folder, executable(name))),
    )
    const command = firstOf([binPath, ...installed])
    const candidates: Candidate[] = command ? [{ command, source: 'cli', label: 'OpenCode CLI' }] : []
    return { candidates, checkedPaths }
  }

  const { variable, runtimes, labels, packageFolder } = VENDOR_FILES[vendor]
  /** Codex is in a folder named after the processor and system it was built for. */
  const inTripleFolder = (folder: string) =>
    foldersIn(folder).map((triple) => join(folder, triple, 'bin', executable('codex')))

  const installed = () =>
    firstOf([
      env[variable],
      inHome('.local', 'bin', executable(vendor)),
      inHome('.local', 'bin', platform === 'win32' ? vendor : `${vendor}.exe`),
      vendor === 'claude' ? inHome('.homebrew', 'bin', vendor) : null,
      `/opt/homebrew/bin/${vendor}`,
      `/usr/local/bin/${vendor}`,
    ])

  const managed = () => {
    const folder = env[runtimes]
    if (!folder) return null
    for (const version of usableVersions(foldersIn(folder))) {
      const home = join(folder, version)
      const command = firstOf(vendor === 'claude' ? [join(home, executable('claude'))] : inTripleFolder(home))
      if (command) return { command, version }
    }
    return null
  }

  const bundled = () => {
    const home = join(appRoot, 'node_modules', `${packageFolder}-${platform}-${arch}`)
    if (vendor === 'claude') return firstOf([join(home, executable('claude'))])
    const paths = inTripleFolder(join(home, 'vendor'))
    return firstOf(paths.length ? paths : [join(home, 'vendor')])
  }

  const candidates: Candidate[] = []
  if (!forceBundled) {
    const command = installed()
    if (command) candidates.push({ command, source: 'cli', label: labels.cli })
    const download = managed()
    if (download) candidates.push({ ...download, source: 'managed', label: labels.managed })
  }
  const command = bundled()
  if (command) candidates.push({ command, source: 'bundled', label: labels.bundled })
  return { candidates, checkedPaths }
}

const checkEnvOf = (vendor: string, { checkEnv, env, homedir }: VendorBinaryOptions) =>
  checkEnv ?? buildCliEnv(vendor, {}, env, homedir)

/** Returns the newest executable of a vendor that really starts on this computer. */
export function resolveVendorBinary(vendor: ExecutableVendor, options: VendorBinaryOptions = {}): VendorBinary {
  const { candidates, checkedPaths } = findCandidates(vendor, options)
  const checkEnv = checkEnvOf(vendor, options)
  const skipped: { path: string; reason: string }[] = []

  const usable: (Omit<ChosenBinary, 'ok' | 'args'> & { parsed: Version })[] = []
  for (const { version: folderVersion, ...candidate } of candidates) {
    // A build for another system can't be run here, and with a single candidate a trial wouldn't change the choice.
    const isOnlyOne = options.forceBundled || vendor === 'opencode'
    const outcome = isOnlyOne || (options.canRun ?? executableTrials.trySync)(candidate.command, checkEnv)
    const trial = typeof outcome === 'boolean' ? { starts: outcome, version: null } : outcome
    const version = folderVersion ?? trial.version
    const parsed = parseSemver(version) ?? ([0, 0, 0] as const)
    const oldest = OLDEST[vendor]
    const isTooOld = oldest && version && compareSemver(parsed, parseSemver(oldest)!) < 0

    if (!trial.starts && candidate.source !== 'bundled') {
      skipped.push({ path: candidate.command, reason: NOT_STARTING })
    } else if (isTooOld && candidate.source === 'cli') {
      const reason = `${version} 버전은 너무 오래됐어요(${oldest} 이상 필요)`
      skipped.push({ path: candidate.command, reason })
    } else {
      usable.push({ ...candidate, version, parsed })
    }
  }

  const { isStorePackage = Boolean(process.windowsStore) } = options
  const isLastChoice = ({ source }: Pick<Candidate, 'source'>) => Number(isStorePackage && source === 'bundled')
  // The sort is stable, so the user's own tool comes before a copy of the same version.
  const [best, ...others] = usable.sort(
    (a, b) => isLastChoice(a) - isLastChoice(b) || compareSemver(b.parsed, a.parsed),
  )
  if (!best) return { ok: false, checkedPaths, skipped }
  for (const { command, source, version, parsed } of others) {
    if (source === 'bundled' || compareSemver(parsed, best.parsed) === 0) continue
    const reason = `${version ?? '알 수 없는'} 버전보다 새로운 ${best.label} ${best.version} 버전을 써요`
    skipped.push({ path: command, reason })
  }
  const { command, source, label, version } = best
  return { ok: true, command, args: [], source, label, version, checkedPaths, skipped }
}

/** Like `resolveVendorBinary`, which runs the candidates synchronously, but without blocking the app. */
export async function findVendorBinary(
  vendor: ExecutableVendor,
  options: VendorBinaryOptions = {},
): Promise<VendorBinary> {
  if (vendor !== 'opencode') {
    const { candidates } = findCandidates(vendor, options)
    const checkEnv = checkEnvOf(vendor, options)
    await Promise.all(candidates.map(({ command }) => executableTrials.tryInBackground(command, checkEnv)))
  }
  return resolveVendorBinary(vendor, options)
}
