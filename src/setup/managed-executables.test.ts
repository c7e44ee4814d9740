/*
 * Runs the installers against a local HTTP server and a temporary folder, with small shell scripts
 * as the published programs. `files` maps a request path to its response, other paths get a 404,
 * and `requested` logs what was asked. `publishClaude` and `publishCodex` build a valid release
 * that a test can spoil in one place. The earlier tests call the update functions directly; the
 * last two go through createManagedExecutables and check which program the lookup then chooses.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, test } from 'vitest'
import { findVendorBinary, resolveVendorBinary } from '../sessions/executables/vendor-binary.js'
import { createManagedExecutables, quarantineRuntime, RUNTIMES } from './managed-executables.js'
import { updateClaudeRuntime, updateCodexRuntime } from './runtime-updates.js'
import { copyShippedExecutable } from './shipped-executables.js'

let files: Record<string, string | Buffer>
let requested: string[]
let root: string
let dir: string
/**
 * Reads both variables at the time of a request, so the fresh values from beforeEach apply without
 * a restart.
 */
const server = createServer(({ url = '' }, response) => {
  requested.push(url)
  response.writeHead(files[url] ? 200 : 404).end(files[url])
}).listen(0, '127.0.0.1')
// The system picks the port, so `channel` can be built only once the server listens.
await once(server, 'listening')
const channel = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
/**
 * Fixes the platform, so that the darwin-arm64 entries are requested on any machine. The empty env
 * keeps the machine's own DISABLE_AUTOUPDATER out.
 */
const mac = { channel, platform: 'darwin', arch: 'arm64', env: {} }
beforeEach(() => {
  files = {}
  requested = []
  root = mkdtempSync(join(tmpdir(), 'runtimes-'))
  dir = join(root, 'managed')
  mkdirSync(dir)
})
afterEach(() => rmSync(root, { recursive: true }))
afterAll(() => server.close())

const program = (version: string) => Buffer.from(`#!/bin/sh\necho ${version}\n`)
function put(path: string, content: string | Buffer = '') {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content, { mode: 0o755 })
}
/** A zstd frame of one uncompressed block, for up to 255 bytes. */
function zstd(data: Buffer) {
  const header = Buffer.from([0x28, 0xb5, 0x2f, 0xfd, 0x20, data.length, 0, 0, 0])
  // Fills the three zero bytes at offset 6 with the block header: the size above three low bits,
  // of which the lowest marks the last block. The 23 bytes of a script for 2.1.285 give 23 * 8 + 1
  // = 185.
  header.writeUIntLE((data.length << 3) | 1, 6, 3)
  return Buffer.concat([header, data])
}

/**
 * The release is served under 2.1.285 whatever the arguments say; `reports` changes only what the
 * program prints. `plain` overrides fields in the manifest of the unpacked program and `packed` in
 * that of the compressed one, so either can be wrong alone.
 */
function publishClaude({ reports = '2.1.285', plain = {}, packed = {}, latest = '2.1.285\n' } = {}) {
  const manifest = (binary: string, data: Buffer, change: object) => {
    const checksum = createHash('sha256').update(data).digest('hex')
    return JSON.stringify({ platforms: { 'darwin-arm64': { binary, checksum, size: data.length, ...change } } })
  }
  const data = program(reports)
  files['/latest'] = latest
  files['/2.1.285/manifest.json'] = manifest('claude', data, plain)
  files['/2.1.285/manifest.zst.json'] = manifest('claude.zst', zstd(data), packed)
  files['/2.1.285/darwin-arm64/claude.zst'] = zstd(data)
}

/**
 * Packs a real archive from a folder beside `dir`, so the sources don't show up among the
 * installed versions. The integrity is computed from the archive's bytes, and `dist` is spread
 * last so that a test can replace it.
 */
function publishCodex({ dist = {}, name = 'codex', version = '0.161.0-darwin-arm64' } = {}) {
  put(join(root, 'package/vendor/arm/bin', name), program('0.161.0'))
  put(join(root, 'package/vendor/arm/codex-path/rg'))
  const archive = execFileSync('tar', ['-czf', '-', '-C', root, 'package'])
  const path = `/-/codex-${version}.tgz`
  const integrity = `sha512-${createHash('sha512').update(archive).digest('base64')}`
  files[path] = archive
  files['/darwin-arm64'] = JSON.stringify({
    version,
    dist: { tarball: channel + path, integrity, unpackedSize: 100_000, ...dist },
  })
}

// Windows can't run the shell scripts that serve as programs.
describe.skipIf(process.platform === 'win32')('managed executables', () => {
  test('a new Claude is installed; versions in use and markers stay, the rest goes', async () => {
    publishClaude()
    for (const path of ['2.1.284/claude', '2.1.250/claude', '2.1.200/claude', '.skip-2.1.100', '.tmp-x/claude']) {
      put(join(dir, path))
    }
    // 2.1.284 is the current version and `keep` names 2.1.250. Nothing holds 2.1.200 or the
    // temporary folder, so both are deleted.
    const result = await updateClaudeRuntime({ ...mac, dir, currentVersion: '2.1.284', keep: () => ['2.1.250'] })
    expect(result).toEqual({ status: 'installed', version: '2.1.285', command: join(dir, '2.1.285/claude') })
    expect(readdirSync(dir).sort()).toEqual(['.skip-2.1.100', '2.1.250', '2.1.284', '2.1.285'])
  })

  // Learning that a version is current takes one request; the other two cases are decided before
  // the server is asked.
  test.each([
    [{ currentVersion: '2.1.285' }, 'current', 1],
    [{ env: { DISABLE_AUTOUPDATER: '1' } }, 'disabled', 0],
    [{ platform: 'linux' }, 'unsupported', 0],
  ])('downloads nothing for %j', async (options, status, requests) => {
    publishClaude()
    // Both updates run with the same options, so Codex is published under Claude's version here to
    // be current as well.
    publishCodex({ version: '2.1.285-darwin-arm64' })
    for (const update of [updateClaudeRuntime, updateCodexRuntime]) {
      requested.length = 0
      expect(await update({ ...mac, dir, ...options })).toMatchObject({ status })
      expect(requested).toHaveLength(requests)
    }
  })

  // The sizes 999 and 5 lie on both sides of the true 23 bytes: a program that ends short fails
  // the comparison, and one that exceeds its announced size has its own message. 2.1.2850 begins
  // with the expected version, so a search for 2.1.285 within the output would wrongly accept it.
  test.each([
    [{ packed: { checksum: '0'.repeat(64) } }, '체크섬이 manifest 와'],
    [{ plain: { checksum: '0'.repeat(64) } }, '체크섬이 manifest 와'],
    [{ plain: { size: 999 } }, '체크섬이 manifest 와'],
    [{ plain: { size: 5 } }, '배포 정보보다 커요'],
    [{ packed: { binary: '../claude.zst' } }, '항목이 올바르지'],
    [{ reports: '2.1.2850' }, '2.1.285 을 알리지'],
    [{ latest: '<html>' }, '최신 버전 응답이'],
  ])('never keeps a Claude with %j', async (change, message) => {
    publishClaude(change)
    await expect(updateClaudeRuntime({ ...mac, dir })).rejects.toThrow(message)
    // Neither a version folder nor a temporary one may remain.
    expect(readdirSync(dir)).toEqual([])
  })

  test('a new Codex is installed with the files beside it', async () => {
    publishCodex()
    const result = await updateCodexRuntime({ ...mac, dir, currentVersion: '0.160.1' })
    expect(result).toMatchObject({ status: 'installed', command: join(dir, '0.161.0/arm/bin/codex') })
    expect([readdirSync(dir), existsSync(join(dir, '0.161.0/arm/codex-path/rg'))]).toEqual([['0.161.0'], true])
  })

  // The integrity row has the length of a real SHA-512 in base64, 86 characters and two signs, so
  // it is the comparison that fails and not the format.
  test.each([
    [{ version: '0.161.0-darwin-x64' }, '최신 버전 응답이'],
    [{ dist: { tarball: 'http://127.0.0.1:9/codex.tgz' } }, '배포 정보가 올바르지'],
    [{ dist: { integrity: `sha512-${'A'.repeat(86)}==` } }, '배포 정보와 달라요'],
    [{ dist: { unpackedSize: 16 } }, '배포 정보보다 커요'],
    [{ name: 'other' }, 'Codex 실행 파일이 없어요'],
  ])('never keeps a Codex with %j', async (change, message) => {
    publishCodex(change)
    await expect(updateCodexRuntime({ ...mac, dir })).rejects.toThrow(message)
    expect(readdirSync(dir)).toEqual([])
  })

  test('a version that is set aside is neither chosen nor fetched again, and goes after its last session', async () => {
    publishClaude()
    publishCodex()
    // The runtimes and `findBinary` share this object, so the lookup sees whatever is written to
    // it.
    const environment: NodeJS.ProcessEnv = {}
    const installed: string[] = []
    let inUse = ['2.1.285']
    const findBinary: typeof findVendorBinary = (vendor) =>
      findVendorBinary(vendor, { env: environment, homedir: root, appRoot: root, existsSync: inRoot })
    // Hides the programs installed on the machine from the lookup.
    const inRoot = (path: string) => path.startsWith(root) && existsSync(path)
    // `mac` is spread last in both updates, so the local channel and the fixed platform win over
    // the options passed in.
    const runtimes = createManagedExecutables(
      { userDataDir: root, versionsInUse: () => inUse, onInstalled: (_vendor, version) => installed.push(version) },
      {
        environment,
        findBinary,
        runtimes: {
          claude: { ...RUNTIMES.claude, update: (options) => updateClaudeRuntime({ ...options, ...mac }) },
          codex: { ...RUNTIMES.codex, update: (options) => updateCodexRuntime({ ...options, ...mac }) },
        },
        // Fails for as long as a Codex is found. The test expects syncProfile to answer this code
        // by setting that version aside.
        async sync() {
          if ((await findBinary('codex', {})).ok) throw Object.assign(new Error('gone'), { code: 'codex_start_failed' })
        },
      },
    )
    const folders = () => ['claude', 'codex'].flatMap((vendor) => readdirSync(join(root, `${vendor}-runtime`)).sort())
    await runtimes.checkAgentRuntimes()
    expect(runtimes.quarantine('claude', await findBinary('claude', {}), '')).toBe(true)
    await runtimes.syncProfile(root, root, environment)
    // `inUse` names only 2.1.285, so Claude's folder stays beside its marker while that of Codex
    // is already gone.
    expect(folders()).toEqual(['.skip-2.1.285', '2.1.285', '.skip-0.161.0'])
    expect((await findBinary('claude', {})).ok).toBe(false)

    // The server still offers both versions, but the markers prevent a second installation, and
    // the unused folder goes.
    inUse = []
    await runtimes.checkAgentRuntimes()
    expect([folders(), installed]).toEqual([
      ['.skip-2.1.285', '.skip-0.161.0'],
      ['2.1.285', '0.161.0'],
    ])
    expect(quarantineRuntime(dir, '../claude-runtime')).toBe(false)
  })

  test('the agents of a Store package run from a copy, which an update of the app renews', async () => {
    const environment: NodeJS.ProcessEnv = {}
    // Lays out the packages for the system that runs the test, unlike `mac`.
    const ship = (claude: string) => {
      const [sdk, codex] = ['@anthropic-ai/claude-agent-sdk', '@openai/codex'].map((name) => `app/node_modules/${name}`)
      const system = `${process.platform}-${process.arch}`
      // The copy is named after claudeCodeVersion, not after the package's own version.
      put(join(root, `${sdk}/package.json`), JSON.stringify({ version: '0.3.1', claudeCodeVersion: claude }))
      put(join(root, `${sdk}-${system}/claude`), program(claude))
      put(join(root, `${codex}/package.json`), JSON.stringify({ version: '0.177.3' }))
      put(join(root, `${codex}-${system}/vendor/arm/bin/codex`), program('0.177.3'))
      put(join(root, `${codex}-${system}/vendor/arm/codex-path/rg`))
    }
    const installed: string[] = []
    // Creates new runtimes, as a restart of the app would. Both updates answer `unsupported`, so
    // what gets installed comes from the shipped packages.
    const start = () =>
      createManagedExecutables(
        { userDataDir: root, versionsInUse: () => [], onInstalled: (_vendor, version) => installed.push(version) },
        {
          environment,
          isStorePackage: true,
          copyShipped: (vendor, options) => copyShippedExecutable(vendor, { ...options, appRoot: join(root, 'app') }),
          runtimes: {
            claude: { ...RUNTIMES.claude, update: async () => ({ status: 'unsupported' }) },
            codex: { ...RUNTIMES.codex, update: async () => ({ status: 'unsupported' }) },
          },
        },
      ).checkAgentRuntimes()
    const chosen = (vendor: 'claude' | 'codex') => {
      const inRoot = (path: string) => path.startsWith(root) && existsSync(path)
      const options = { env: environment, homedir: root, appRoot: join(root, 'app'), existsSync: inRoot }
      const found = resolveVendorBinary(vendor, { ...options, isStorePackage: true })
      return found.ok && found.command.replace(root, '')
    }
    ship('2.1.358')
    await start()
    // The second start must find the copies and install nothing, or the list below would hold four
    // versions.
    await start()
    expect(installed).toEqual(['2.1.358', '0.177.3'])
    expect(chosen('codex')).toBe('/codex-runtime/0.177.3/arm/bin/codex')
    expect(existsSync(join(root, 'codex-runtime/0.177.3/arm/codex-path/rg'))).toBe(true)

    // Until the copy is made, the one before it runs.
    ship('2.1.360')
    expect(chosen('claude')).toBe('/claude-runtime/2.1.358/claude')
    await start()
    expect(chosen('claude')).toBe('/claude-runtime/2.1.360/claude')
  })
})
