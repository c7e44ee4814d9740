/*
 * Executable selection is tested on a fake disk, then the trials behind it with real shell
 * scripts. The fake disk answers the lookup of files, the listing of folders and the trial run
 * from one record, so a case states just its files and their versions. The script tests count runs
 * through a file that each script appends to, which shows whether a result came from the cache.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createExecutableTrials } from './executable-trials.js'
import { type ExecutableVendor, resolveVendorBinary, type VendorBinaryOptions } from './vendor-binary.js'
import { compareSemver, parseSemver } from './versions.js'

/**
 * Must equal the reason in `vendor-binary.ts` exactly, or `resolveOn` would report a bare path
 * where a failed start is expected.
 */
const NOT_STARTING = '이 환경에서 실행 파일이 시작하지 못해요'
const SHIPPED_CLAUDE = '/app/node_modules/@anthropic-ai/claude-agent-sdk-darwin-arm64/claude'
const triple = (system: string) => `/app/node_modules/@openai/codex-${system}`

/** Resolves on a fake disk: path to the version that the program there reports, or null when it doesn't start. */
function resolveOn(disk: Record<string, string | null>, vendor: ExecutableVendor, options: VendorBinaryOptions = {}) {
  const paths = Object.keys(disk)
  const found = resolveVendorBinary(vendor, {
    appRoot: '/app',
    homedir: '/home',
    platform: 'darwin',
    arch: 'arm64',
    env: { WRENFIELD_CLAUDE_RUNTIME: '/claude', WRENFIELD_CODEX_RUNTIME: '/codex' },
    // Matches whole file paths, so a folder counts as missing even when the record has files
    // inside it.
    existsSync: (path) => paths.includes(path),
    // Derives the direct children of a folder from the file paths: with `/claude/2.1.285/claude`
    // on the disk, `/claude` contains `2.1.285`. The set removes repeats when files share a
    // folder.
    readdirSync: (folder) => {
      const inside = paths.filter((path) => path.startsWith(`${folder}/`))
      return [...new Set(inside.map((path) => path.slice(folder.length + 1).split('/')[0]!))]
    },
    // An empty string still counts as starting. Downloads use it because their version comes from
    // the folder name, which takes precedence over what the trial reports.
    canRun: (command) => ({ starts: disk[command] !== null, version: disk[command] ?? null }),
    ...options,
  })
  // A path without a suffix was passed over for its version, either too old or older than the
  // chosen one; the two aren't told apart here.
  const skipped = found.skipped.map(({ path, reason }) => (reason === NOT_STARTING ? `${path} does not start` : path))
  return { chosen: found.ok ? [found.source, found.command, found.version] : null, skipped }
}

describe('the executable of a vendor', () => {
  const installed = '/home/.local/bin/claude'
  const codex = '/usr/local/bin/codex'
  const shippedCodex = `${triple('darwin-arm64')}/vendor/aarch64-apple-darwin/bin/codex`
  // Each row gives a title, vendor, disk, options, the expected choice as source, command and
  // version, and the skipped paths. In 'the newest', the installed 2.1.241 is below the minimum
  // 2.1.326 and is skipped, and the download 2.1.285 beats the shipped 2.1.250. The shipped copy
  // isn't listed as skipped, since bundled ones never are. Versions are null where no trial takes
  // place, as with `forceBundled` and OpenCode.
  it.each<[string, ExecutableVendor, Record<string, string | null>, VendorBinaryOptions, unknown[] | null, string[]]>([
    [
      'installed',
      'claude',
      { '/opt/homebrew/bin/claude': '2.1.326' },
      {},
      ['cli', '/opt/homebrew/bin/claude', '2.1.326'],
      [],
    ],
    ['shipped', 'claude', { [SHIPPED_CLAUDE]: '2.1.1' }, {}, ['bundled', SHIPPED_CLAUDE, '2.1.1'], []],
    [
      'the newest',
      'claude',
      {
        [installed]: '2.1.241',
        '/claude/2.1.99/claude': '',
        '/claude/2.1.285/claude': '',
        [SHIPPED_CLAUDE]: '2.1.250',
      },
      {},
      ['managed', '/claude/2.1.285/claude', '2.1.285'],
      [installed],
    ],
    [
      "the user's own of two equal ones",
      'claude',
      { [installed]: '2.1.358', '/claude/2.1.358/claude': '' },
      {},
      ['cli', installed, '2.1.358'],
      [],
    ],
    [
      'no Claude of old, even beside a copy that is slow to report its version',
      'claude',
      { [installed]: '2.1.325', [SHIPPED_CLAUDE]: null },
      {},
      ['bundled', SHIPPED_CLAUDE, null],
      [installed],
    ],
    [
      'one that starts',
      'claude',
      { [installed]: null, '/claude/3.0.0/claude': null, [SHIPPED_CLAUDE]: '2.1.1' },
      {},
      ['bundled', SHIPPED_CLAUDE, '2.1.1'],
      [`${installed} does not start`, '/claude/3.0.0/claude does not start'],
    ],
    [
      'no download that is unfinished or set aside',
      'claude',
      {
        '/claude/.tmp-a1b2c3/claude': '',
        '/claude/3.0.0/claude': '',
        '/claude/.skip-3.0.0': '',
        '/claude/2.0.0/claude': '',
      },
      {},
      ['managed', '/claude/2.0.0/claude', '2.0.0'],
      [],
    ],
    [
      'only what is shipped, when asked',
      'claude',
      { [installed]: '9.0.0', [SHIPPED_CLAUDE]: '2.1.1' },
      { forceBundled: true },
      ['bundled', SHIPPED_CLAUDE, null],
      [],
    ],
    [
      'no Codex of old',
      'codex',
      { [codex]: '0.153.9', [shippedCodex]: '0.177.3' },
      {},
      ['bundled', shippedCodex, '0.177.3'],
      [codex],
    ],
    [
      'a downloaded Codex',
      'codex',
      { [codex]: '0.177.0', '/codex/0.180.0/aarch64-apple-darwin/bin/codex': '' },
      {},
      ['managed', '/codex/0.180.0/aarch64-apple-darwin/bin/codex', '0.180.0'],
      [codex],
    ],
    [
      'the Codex of another system',
      'codex',
      { [`${triple('win32-x64')}/vendor/x86_64-pc-windows-msvc/bin/codex.exe`]: '' },
      { platform: 'win32', arch: 'x64', forceBundled: true },
      ['bundled', `${triple('win32-x64')}/vendor/x86_64-pc-windows-msvc/bin/codex.exe`, null],
      [],
    ],
    [
      'the OpenCode that the user chose',
      'opencode',
      { '/mine/opencode': '1.0.0', '/home/.opencode/bin/opencode': '1.19.0' },
      { binPath: '/mine/opencode' },
      ['cli', '/mine/opencode', null],
      [],
    ],
    [
      'OpenCode under its second name',
      'opencode',
      { '/home/.opencode/bin/opencode2': '2.0.0' },
      {},
      ['cli', '/home/.opencode/bin/opencode2', null],
      [],
    ],
    [
      'the OpenCode of a version manager',
      'opencode',
      { '/home/.nvm/v24/bin/opencode': '1.19.0' },
      { env: { PATH: '/usr/bin:/home/.nvm/v24/bin' } },
      ['cli', '/home/.nvm/v24/bin/opencode', null],
      [],
    ],
    ['none', 'opencode', {}, {}, null, []],
  ])('is %s', (_, vendor, disk, options, chosen, skipped) => {
    expect(resolveOn(disk, vendor, options)).toEqual({ chosen, skipped })
  })

  // The order is the search priority. No runtimes variable is set, so no download folder is
  // searched, and with nothing found there is no candidate to run.
  it('names every place it looked at', () => {
    const { ok, checkedPaths } = resolveVendorBinary('claude', {
      env: { CLAUDE_CODE_EXECUTABLE: '/chosen/claude' },
      appRoot: '/app',
      homedir: '/home',
      platform: 'darwin',
      arch: 'arm64',
      existsSync: () => false,
    })
    expect(ok).toBe(false)
    expect(checkedPaths).toEqual([
      '/chosen/claude',
      '/home/.local/bin/claude',
      '/home/.local/bin/claude.exe',
      '/home/.homebrew/bin/claude',
      '/opt/homebrew/bin/claude',
      '/usr/local/bin/claude',
      SHIPPED_CLAUDE,
    ])
  })
})

it('compares versions by number', () => {
  const versions = ['2.1.10', '2.1.9', '10.0.0', '2.2.0'].map((text) => parseSemver(text)!)
  // As text, 10.0.0 would come first and 2.1.10 before 2.1.9. By number, the first two parts of
  // the latter pair are equal and 10 - 9 decides.
  expect(versions.sort(compareSemver).map((version) => version.join('.'))).toEqual([
    '2.1.9',
    '2.1.10',
    '2.2.0',
    '10.0.0',
  ])
  // The whole text must be three numbers, so prefixes and suffixes are refused. `parseVersion`,
  // which reads program output, would find 2.1.0 in the last two.
  expect([null, '', '2.1', 'v2.1.0', '2.1.0-beta'].map(parseSemver)).toEqual([null, null, null, null, null])
})

// The programs are shell scripts with a `#!/bin/sh` line, which Windows can't start directly.
describe.skipIf(process.platform === 'win32')('trying a program', () => {
  let folder: string
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'trials-'))
  })
  afterEach(() => rmSync(folder, { recursive: true, force: true }))

  // One character is written per run, so the length of the file is the number of runs. It doesn't
  // exist before the first.
  const runs = () => (existsSync(join(folder, 'runs')) ? readFileSync(join(folder, 'runs'), 'utf8').length : 0)
  function program(name: string, script: string) {
    const path = join(folder, 'bin', name)
    mkdirSync(dirname(path), { recursive: true })
    // The mark is written before the script's own commands, so a run that hangs or fails is
    // counted too.
    writeFileSync(path, `#!/bin/sh\nprintf x >> ${folder}/runs\n${script}\n`)
    chmodSync(path, 0o755)
    return path
  }

  it('runs it once until the file changes, in the background where there is time', async () => {
    const { tryInBackground, trySync } = createExecutableTrials()
    const env = { PATH: '/usr/bin:/bin' }
    const tool = program('tool', 'echo "tool 1.2.3 (made up)"')
    await tryInBackground(tool, env)
    // The array is evaluated left to right, so `runs()` is read after both calls. It is still 1,
    // because they reuse the background result, whose key includes the same PATH.
    expect([trySync(tool, env), trySync(tool, env), runs()]).toEqual([
      { starts: true, version: '1.2.3' },
      { starts: true, version: '1.2.3' },
      1,
    ])
    // The new script has the same path and length, so the cache key differs through the file's
    // times alone.
    program('tool', 'echo "tool 1.2.4 (made up)"')
    expect([trySync(tool, env).version, runs()]).toEqual(['1.2.4', 2])
  })

  it('gives up on one that fails, hangs or is not there', async () => {
    // Each synchronous run gets 300 ms and each background run twice that, 600 ms.
    const { tryInBackground, trySync } = createExecutableTrials({ longestRunMs: 300 })
    const env = { PATH: '/usr/bin:/bin' }
    // Ignoring TERM means that the shell ends early only by a KILL, and the `sleep` it starts is a
    // child process that has to be ended as well.
    const hanging = program('hanging', 'trap "" TERM; sleep 60 & wait; sleep 60')
    // The script itself is found, but `env` can't find the runtime and exits with an error, as for
    // a tool whose interpreter isn't installed.
    const missingRuntime = program('script', 'exec env no-such-runtime')
    await Promise.all([hanging, missingRuntime, '/no/such/program'].map((command) => tryInBackground(command, env)))
    const before = runs()
    const outcomes = [hanging, missingRuntime, '/no/such/program'].map((command) => trySync(command, env).starts)
    // Failures are cached for a minute, so the two scripts aren't run again. The missing program
    // has no file to build a key from and is tried anew, but it can't add to the count.
    expect([outcomes, runs()]).toEqual([[false, false, false], before])
    // Also synchronously, without the cache of the other instance.
    expect(createExecutableTrials({ longestRunMs: 300 }).trySync(hanging, env).starts).toBe(false)
  })
})
