/*
 * Checks login links, settings sync, usage reading and pausing of Codex profiles on temporary
 * folders: `appHome` is the app's profile and `personalHome` the user's own Codex home. Both are
 * made anew before each test, so tests share no files. Tests that take `REAL_PROGRAM` run the
 * resolved Codex executable and get a longer timeout; the others work with plain files, a mocked
 * sync or fake tasks.
 */
import { once } from 'node:events'
import { existsSync, lstatSync, mkdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/run-app.js'
import { resolveVendorBinary } from '../../sessions/executables/vendor-binary.js'
import { FIGMA_MCP_URL } from '../../sessions/figma-mcp.js'
import { fieldsOf } from '../../shared/read-value.js'
import { makeAgentAccounts } from '../agent-accounts.js'
import { allowCodexAuthLink, ensureCodexAuthLink, unlinkCodexAuth } from './codex-auth-link.js'
import { configRequest, syncInstalledCodexMcp } from './codex-mcp-sync.js'
import { createCodexProfiles } from './codex-profiles.js'
import { type CodexTask, pauseCodexProfile } from './codex-quiesce.js'
import { createCodexUsageReader, normalizeCodexUsage } from './codex-usage.js'

const program = resolveVendorBinary('codex', { forceBundled: true })
/**
 * An empty command lets the file load without the executable, so the tests that don't need it can
 * still run.
 */
const command = program.ok ? program.command : ''
const REAL_PROGRAM = { timeout: 180_000 }
let root: string
let appHome: string
let personalHome: string
/**
 * A function, because `beforeEach` assigns new folders after this line has run.
 */
const ownEnv = () => ({ PATH: process.env.PATH ?? '', HOME: root, CODEX_HOME: appHome })
beforeEach(() => {
  const { folder, remove } = makeTestFolder('codex')
  root = folder
  appHome = join(root, 'codex')
  personalHome = join(root, '.codex')
  for (const home of [appHome, personalHome]) mkdirSync(home)
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return remove
})

test('the personal login is linked, stays away after a logout in the app, and is never changed', () => {
  const link = (platform = 'darwin') => ensureCodexAuthLink({ appHome, personalHome, platform }).reason
  const [own, personal] = [join(appHome, 'auth.json'), join(personalHome, 'auth.json')]
  expect(link()).toBe('no_personal')
  writeFileSync(personal, 'personal')
  // The elements are evaluated from left to right: the first call creates the link, the second
  // finds it, and the read goes through it. The lists below depend on the same order.
  expect([link(), link(), readFileSync(own, 'utf8')]).toEqual(['symlinked', 'already_linked', 'personal'])
  expect([unlinkCodexAuth({ appHome }), link(), existsSync(own)]).toEqual([{ wasAllowed: true }, 'opted_out', false])
  expect(readFileSync(personal, 'utf8')).toBe('personal')
  allowCodexAuthLink({ appHome })
  expect(link()).toBe('symlinked')

  // The app's link now points nowhere. The next call must delete it before it reports
  // `no_personal`; `lstatSync` proves that, while `existsSync` would return false for a dangling
  // link too.
  rmSync(personal)
  expect([link(), lstatSync(own, { throwIfNoEntry: false })]).toEqual(['no_personal', undefined])
  writeFileSync(personal, '{"tokens":{"refresh_token":"once"}}')
  expect([link('win32'), existsSync(own)]).toEqual(['has_tokens', false])
  writeFileSync(personal, '{"OPENAI_API_KEY":"key"}')
  // The copy is a regular file, so the next call takes it for the app's own login, and
  // `unlinkCodexAuth` leaves it in place because it deletes symbolic links only.
  expect([link('win32'), link(), unlinkCodexAuth({ appHome })]).toEqual(['copied', 'app_login', { wasAllowed: true }])
  expect(readFileSync(own, 'utf8')).toContain('key')
})

test("the real Codex gets the user's own servers and Figma in the app's profile", REAL_PROGRAM, async () => {
  const personal = [
    '[mcp_servers.notes]\ncommand = "notes"\nenabled = false',
    '[mcp_servers.wrenfield]\nurl = "http://127.0.0.1:9/old"',
    '[mcp_servers.figma]\nurl = "http://127.0.0.1:9/desktop"\nhttp_headers = { a = "b" }',
  ].join('\n')
  writeFileSync(join(personalHome, 'config.toml'), personal)
  writeFileSync(join(appHome, 'config.toml'), 'cli_auth_credentials_store = "file"\n[mcp_servers.old]\ncommand = "old"')
  async function sync() {
    await syncInstalledCodexMcp(command, ownEnv(), personalHome)
    return fieldsOf(fieldsOf(await configRequest(command, ownEnv(), 'config/read', {})).config)
  }

  const { mcp_servers: servers, cli_auth_credentials_store: store } = await sync()
  // `old` is gone because the whole table is replaced, and `wrenfield` because sessions add that
  // server themselves. The name `figma` is taken by a server with another address, so the official
  // one becomes `figma-remote`.
  expect(Object.keys(fieldsOf(servers)).sort()).toEqual(['figma', 'figma-remote', 'notes'])
  expect(servers).toMatchObject({
    notes: { enabled: false },
    figma: { http_headers: { a: 'b' } },
    'figma-remote': { url: FIGMA_MCP_URL },
  })
  // The sync writes two keys only, so the profile's own setting for the login store survives.
  expect(store).toBe('file')
  expect(readFileSync(join(personalHome, 'config.toml'), 'utf8')).toBe(personal)
  expect(realpathSync(join(appHome, 'mcp-oauth-locks'))).toBe(realpathSync(join(personalHome, 'mcp-oauth-locks')))

  // Here the official address is already listed under another name: no second entry is added, and
  // dropping `enabled = false` turns the server on.
  writeFileSync(join(personalHome, 'config.toml'), `[mcp_servers.mine]\nurl = "${FIGMA_MCP_URL}"\nenabled = false`)
  expect((await sync()).mcp_servers).toEqual({ mine: expect.objectContaining({ enabled: true }) })
})

test('a broken program is told apart from a refused request', REAL_PROGRAM, async () => {
  const failure = (path: string) => configRequest(path, ownEnv(), 'config/value/write', {}).catch((error) => error)
  // A missing file gives a child without a pid. The `false` command does start but exits at once,
  // hence the other message below.
  expect(await failure(join(root, 'missing'))).toMatchObject({ code: 'codex_start_failed' })
  expect(await failure('false')).toMatchObject({ code: 'codex_start_failed', message: 'Codex 설정 도구가 종료됐어요.' })
  // The empty params make the server itself answer with an error, which must not carry the code
  // for a broken executable.
  const refused = await failure(command)
  expect(refused).toMatchObject({ message: expect.stringContaining('Codex 설정 파일을 확인해 주세요.') })
  expect(refused).not.toHaveProperty('code')
})

test('Codex may read its records for minutes before it answers', REAL_PROGRAM, async () => {
  const slow = join(root, 'slow')
  const started = join(root, 'started')
  const ready = join(root, 'ready')
  // Each `app-server` start appends one newline to `started` and then waits for `ready`; other
  // invocations go straight to the real program.
  const waits = `echo >> '${started}'; while [ ! -e '${ready}' ]; do sleep 0.1; done`
  writeFileSync(slow, `#!/bin/sh\n[ "$1" != app-server ] || { ${waits}; }\nexec '${command}' "$@"`, { mode: 0o700 })
  const reader = createCodexUsageReader('1.0.0', { environment: { ...ownEnv(), CODEX_PATH: slow } })
  // Only these two are faked: the usage reader also awaits `setImmediate`, which has to keep
  // running.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const answers = Promise.all([
    configRequest(slow, ownEnv(), 'config/read', {}),
    reader.readCodexUsage({ codexHome: personalHome }),
  ])
  // Two newlines mean that both servers are waiting. Until the file exists the read throws, which
  // just makes `waitFor` try again.
  await vi.waitFor(() => expect(readFileSync(started, 'utf8')).toBe('\n\n'), 60_000)
  // Four minutes pass in fake time while neither server has answered. A shorter start timeout
  // would fire here and fail both requests.
  await vi.advanceTimersByTimeAsync(240_000)
  writeFileSync(ready, '')
  expect(await answers).toMatchObject([{ config: {} }, { status: 'login-required' }])
})

test('settings are synced again only after a failure or a change', async () => {
  const syncProfile = vi.fn(async () => {}).mockRejectedValueOnce(new Error('failed'))
  const codex = createCodexProfiles(makeAgentAccounts(root), { environment: {}, homeDir: root, syncProfile })
  await expect(codex.syncCodexMcp()).rejects.toThrow('failed')
  // The failed sync recorded nothing, so the first of these calls syncs again. The second waits
  // for it, finds both settings files unchanged and skips: two calls in total.
  await Promise.all([codex.syncCodexMcp(), codex.syncCodexMcp()])
  expect(syncProfile).toHaveBeenCalledTimes(2)
  writeFileSync(join(personalHome, 'config.toml'), '# changed')
  await codex.syncCodexMcp()
  expect(syncProfile).toHaveBeenCalledTimes(3)
})

test('the real Codex says that a fresh profile needs a login, and holds it till then', REAL_PROGRAM, async () => {
  const reader = createCodexUsageReader('1.0.0', { environment: { ...ownEnv(), CODEX_PATH: command } })
  const reading = reader.readCodexUsage({ codexHome: appHome })
  // Both spellings resolve to one folder, so the second call returns the very same promise instead
  // of starting another server.
  expect(reader.readCodexUsage({ codexHome: `${appHome}/.` })).toBe(reading)
  expect(reader.isCodexUsageInFlight(appHome)).toBe(true)
  expect(await reading).toMatchObject({ status: 'login-required' })
  expect(reader.isCodexUsageInFlight(appHome)).toBe(false)
})

test('the limits are understood as the real Codex reports them', REAL_PROGRAM, async () => {
  // The window of 18,000 seconds is 300 minutes, the duration expected at the end. There is no
  // secondary window, so a single entry results.
  const limit = { used_percent: 23, limit_window_seconds: 18_000, reset_after_seconds: 60, reset_at: 2_000_000_000 }
  const usage = { plan_type: 'plus', rate_limit: { allowed: true, limit_reached: false, primary_window: limit } }
  const vendor = createServer(({ url }, response) =>
    url?.endsWith('/usage') ? response.end(JSON.stringify(usage)) : response.writeHead(404).end(),
  )
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(vendor.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void vendor.close())
  const origin = `http://127.0.0.1:${fieldsOf(vendor.address()).port}`
  writeFileSync(join(appHome, 'config.toml'), `chatgpt_base_url = "${origin}"\nopenai_base_url = "${origin}"`)
  const claims = { email: 'me@shop.example', 'https://api.openai.com/auth': { chatgpt_plan_type: 'plus' } }
  // Has the three dot-separated parts of a JWT, with the claims encoded in the middle one.
  const token = `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.made-up`
  const tokens = { id_token: token, access_token: token, refresh_token: 'made-up', account_id: 'made-up' }
  writeFileSync(join(appHome, 'auth.json'), JSON.stringify({ tokens, last_refresh: new Date() }))

  expect(normalizeCodexUsage(await configRequest(command, ownEnv(), 'account/rateLimits/read', {}))).toMatchObject({
    windows: [{ limitId: 'codex', durationMinutes: 300, usedPercent: 23, resetsAt: 2_000_000_000 }],
  })
})

test('a profile is paused only when no turn runs on it', async () => {
  const closed: string[] = []
  const task = (profile: string, { running = false, stuck = false } = {}): CodexTask => ({
    // A null `rpc` still counts as using the profile: the session is just starting.
    codexConnection: (id) => (id === profile ? { rpc: null } : null),
    codexTurnRunning: () => running,
    async quiesceCodex() {
      await null
      if (stuck) throw new Error('timeout')
      closed.push(profile)
    },
  })
  expect(await pauseCodexProfile([task('a'), task('a', { running: true })], 'a')).toMatchObject({ turnRunning: true })
  // `toEqual` also rules out `turnRunning: true`, which would tell the caller that no session was
  // touched.
  expect(await pauseCodexProfile([task('a', { stuck: true })], 'a')).toEqual({ ok: false, error: expect.any(String) })
  expect(closed).toEqual([])

  // The running turn belongs to profile `b`, so it doesn't stop `a` from being paused, and both
  // tasks on `a` are closed.
  const tasks = [task('a'), task('a'), task('b', { running: true })]
  expect([await pauseCodexProfile(tasks, 'a'), closed]).toEqual([{ ok: true }, ['a', 'a']])
})
