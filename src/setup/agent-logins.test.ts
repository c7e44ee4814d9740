import { existsSync, lstatSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createScriptedAgent } from '../../test/support/scripted-agent.js'
import { type AccountTask, createAccounts } from '../accounts/accounts.js'
import type { VendorBinary } from '../shared/diagnosis.js'
import { createAgentLogins } from './agent-logins.js'
import { type LoginEvent, startLogin } from './vendor-login.js'

vi.setConfig({ testTimeout: 30_000 })
const binary = {
  ok: true,
  command: process.execPath,
  args: [fileURLToPath(new URL('../../test/support/scripted-vendor-tool.mjs', import.meta.url))],
  source: 'cli',
  label: '',
  version: null,
  checkedPaths: [],
  skipped: [],
} satisfies VendorBinary

function open(script = '', task: Partial<AccountTask> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'logins-'))
  const personalLogin = join(home, '.codex', 'auth.json')
  mkdirSync(join(home, '.codex'))
  writeFileSync(personalLogin, 'personal')
  const changed: string[] = []
  const holder: AccountTask = {
    setAccountUsage() {},
    claudeUsage: async () => null,
    credentialsChanged: (vendor) => changed.push(vendor),
    codexConnection: () => ({ rpc: null }),
    codexTurnRunning: () => false,
    quiesceCodex: async () => {},
    ...task,
  }
  const accounts = createAccounts(
    { userDataDir: join(home, 'data'), appVersion: '1.0.0', tasks: () => [holder] },
    { ...createScriptedAgent().accountEffects, environment: { HOME: home, LOGIN_SCRIPT: script }, homeDir: home },
  )
  const logins = createAgentLogins(accounts, { findBinary: async () => binary, pollMs: 10 })
  onTestFinished(() => {
    logins.cancel()
    rmSync(home, { recursive: true })
  })
  const events: LoginEvent[] = []
  const phases = () => events.map(({ phase }) => phase)
  const appLogin = join(accounts.codex.home(), 'auth.json')
  return {
    home,
    accounts,
    logins,
    changed,
    events,
    phases,
    login: (vendor: string, method?: string) => logins.login(vendor, method, (event) => events.push(event)),
    until: (phase: string, times = 1) =>
      vi.waitUntil(() => phases().filter((one) => one === phase).length >= times, { timeout: 20_000 }),
    /** The credential files of the app's profile and of the user's own Codex. */
    files: () => [
      existsSync(appLogin) && (lstatSync(appLogin).isSymbolicLink() ? 'link' : readFileSync(appLogin, 'utf8')),
      readFileSync(personalLogin, 'utf8'),
    ],
  }
}

test.each(['', 'stays'])('a login tells its address, asks again for a wrong code and ends: %j', async (script) => {
  const { login, logins, accounts, until, events, phases, changed } = open(script)
  const [first, second] = await Promise.all([login('claude'), login('codex')])
  expect([first, second]).toEqual([{ ok: true }, { ok: false, error: expect.stringContaining('진행 중인 로그인') }])
  expect(accounts.changeAccount({ action: 'add', vendor: 'codex', label: '둘째' }).ok).toBe(false)
  await until('waiting_code')
  expect([logins.submitCode(' '), logins.submitCode('wrong')]).toEqual([false, true])
  await until('waiting_code', 2)
  logins.submitCode(' good ')
  await until('done')
  expect(phases()).toEqual(['started', 'url', 'waiting_code', 'waiting_code', 'done'])
  expect(events[1]?.url).toBe('https://vendor.example/authorize?state=봄')
  expect([changed, logins.submitCode('good'), accounts.auth.isLoginRunning]).toEqual([['claude'], false, false])
})

test('a stale login does not make a failed new one a success, and the failure shows nothing personal', async () => {
  const { home, login, until, events, changed } = open('fails')
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  writeFileSync(join(home, 'auth.json'), 'stale')
  await login('claude')
  await until('failed')
  expect(events.at(-1)?.error).toBe(
    '로그인 명령이 종료 코드 127로 끝났어요 · ~/bin/tool: not found · for *** with sk-ant-***',
  )
  expect(changed).toEqual([])
})

test('a Codex login and logout never reach the personal login, and a cancelled one links it again', async () => {
  const { login, logins, until, files, changed } = open()
  expect(files()).toEqual(['link', 'personal'])
  await login('codex')
  logins.cancel()
  await until('cancelled')
  expect(files()).toEqual(['link', 'personal'])
  expect(await login('codex', 'constructor')).toMatchObject({ ok: false, code: 'unknown' })
  expect(files()).toEqual(['link', 'personal'])

  expect(await logins.logout('codex')).toEqual({ ok: true })
  await login('codex')
  logins.cancel()
  await until('cancelled', 2)
  expect(files()).toEqual([false, 'personal'])
  await login('codex')
  logins.submitCode('good')
  await until('done')
  expect(files()).toEqual(['new login', 'personal'])
  expect(changed).toEqual(['codex', 'codex', 'codex', 'codex', 'codex'])
})

test('after a cancelled Codex login, the app still uses one from the terminal', async () => {
  const { home, accounts, login, logins, until, files } = open()
  const personalLogin = join(home, '.codex', 'auth.json')
  rmSync(personalLogin)
  accounts.codex.linkCodexAuth()
  await login('codex')
  logins.cancel()
  await until('cancelled')
  writeFileSync(personalLogin, 'personal')
  accounts.codex.linkCodexAuth()
  expect(files()).toEqual(['link', 'personal'])
})

test('a running turn refuses a Codex login; cancelling while sessions close reopens them', async () => {
  const busy = open('', { codexTurnRunning: () => true })
  expect(await busy.login('codex')).toEqual({ ok: false, error: expect.stringContaining('진행 중인 작업') })
  expect([busy.changed, busy.accounts.auth]).toEqual([[], { isLoginRunning: false, codexAuthBusy: null }])

  const closing = open('', { quiesceCodex: async () => closing.logins.cancel() })
  expect(await closing.login('codex')).toMatchObject({ ok: false, cancelled: true })
  expect([closing.changed, closing.events, closing.files()]).toEqual([['codex'], [], ['link', 'personal']])
})

test.each([
  [{ timeoutMs: 15 }, { code: 'login_failed', error: '1분 안에 로그인이 끝나지 않았어요' }],
  [{ binary: { command: '/no/such/tool', args: [] } }, { code: 'binary_missing' }],
])('a login that cannot finish ends by itself: %#', async (options, expected) => {
  const env = { HOME: '/nonexistent' }
  const { promise } = startLogin('claude', 'console', { binary, env, checkStatus: async () => false, ...options })
  expect(await promise).toMatchObject(expected)
})

test('the slot stays taken until a cancelled tool has really gone', async () => {
  const { login, logins, until } = open('ignores-signals')
  await login('claude')
  await until('waiting_code')
  logins.cancel()
  await new Promise(setImmediate)
  expect((await login('claude')).ok).toBe(false)
  await until('cancelled')
})
