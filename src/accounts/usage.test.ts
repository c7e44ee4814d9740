import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CodexRpcChannel } from '../drivers/codex/codex-rpc.js'
import type { UsageRecord } from '../shared/accounts.js'
import { type AccountTask, createAccounts } from './accounts.js'
import { createCodexUsageReader } from './codex/codex-usage.js'
import { emptyUsage, USAGE_DEFERRED, type UsageEntry } from './usage-record.js'
import { createUsageRefresh } from './usage-refresh.js'
import { readClaudeCredential, readClaudeUsage, readOpenCodeUsage } from './vendor-usage.js'

/** The status, or each window as "name percent reset". */
const brief = ({ status, windows }: UsageRecord) =>
  status === 'ok' ? windows.map((one) => `${one.limitId} ${one.usedPercent} ${one.resetsAt}`) : status
const answering = (answer: number | object) => async () =>
  typeof answer === 'number' ? new Response('', { status: answer }) : Response.json(answer)

const app = { appVersion: '1.0.0' }

const chatgpt = { account: { type: 'chatgpt', email: 'me@shop.example' } }
const codex = { primary: { usedPercent: 23.5, resetsAt: 2e9 }, secondary: { usedPercent: 150 } }
test.each([
  [chatgpt, { rateLimits: codex }, ['codex 23.5 2000000000']],
  [chatgpt, { rateLimits: codex, rateLimitsByLimitId: { other: { primary: { usedPercent: 0 } } } }, ['other 0 null']],
  [chatgpt, { rateLimits: { primary: { usedPercent: null } } }, 'unavailable'],
  [chatgpt, new Error('token sk-secret refused'), 'unavailable'],
  [{ account: { type: 'apiKey' } }, { rateLimits: codex }, 'unavailable'],
  [{ requiresOpenaiAuth: true }, null, 'login-required'],
  [{ requiresOpenaiAuth: false }, null, 'unavailable'],
])('Codex over a borrowed link: %j, %j', async (account, limits, expected) => {
  const close = vi.fn()
  async function request(method: string) {
    if (method === 'account/read') return account
    if (limits instanceof Error) throw limits
    return limits
  }
  const rpc = { request, close } as unknown as CodexRpcChannel
  const record = await createCodexUsageReader('1.0.0').readCodexUsage({ codexHome: '/profile', rpc })
  expect(brief(record)).toEqual(expected)
  expect(JSON.stringify(record)).not.toMatch(/secret|example/)
  expect(close).not.toHaveBeenCalled()
})

const scoped = (name: string, percent: unknown) => ({
  kind: 'weekly_scoped',
  scope: { model: { display_name: name } },
  percent,
})
test.each([
  [
    {
      five_hour: { utilization: 12.5, resets_at: '1970-01-01T00:01:40.900Z' },
      seven_day: { utilization: 101.2 },
      limits: [scoped('none', null), scoped('a', 1), scoped('b', 2), scoped('c', 3)],
    },
    ['5시간 13 100', '주간 100 null', 'a 1 null', 'b 2 null'],
  ],
  [{ five_hour: { utilization: null } }, 'unavailable'],
  [401, 'login-required'],
  [403, 'unavailable'],
])('Claude answers %j', async (answer, expected) => {
  const record = await readClaudeUsage({ ...app, credential: { accessToken: 'token' }, fetchImpl: answering(answer) })
  expect(brief(record)).toEqual(expected)
})

test.each([
  [{ usage: { monthly: { percent: 4 } } }, ['월간 4 null']],
  [401, 'login-required'],
  [403, 'login-required'],
  [500, 'unavailable'],
])('OpenCode answers %j', async (answer, expected) => {
  expect(brief(await readOpenCodeUsage({ key: 'key', fetchImpl: answering(answer) }))).toEqual(expected)
})

test('the keychain is asked with the user name and without, and an expired token goes nowhere', async () => {
  const stored = { accessToken: 'token', expiresAt: Date.now() - 1 }
  const run = async (_command: string, values: string[]) =>
    values.includes('-a') ? '' : JSON.stringify({ claudeAiOauth: stored })
  const credential = await readClaudeCredential({ useKeychain: true, home: '/nonexistent', run })
  expect(credential).toEqual(stored)
  const fetchImpl = vi.fn(answering(200))
  expect(brief(await readClaudeUsage({ ...app, credential, fetchImpl }))).toBe('login-required')
  expect(fetchImpl).not.toHaveBeenCalled()
})

test.each([
  [{ five_hour: { utilization: 18 } }, ['5시간 18 null']],
  [null, 'unavailable'],
])("Claude's service refuses the app, and a session answers %j", async (figures, expected) => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'usage-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true }))
  const task = { claudeUsage: async () => figures, setAccountUsage() {} } as unknown as AccountTask
  const fetchImpl = vi.fn(answering(429))
  const { usage } = createAccounts(
    { ...app, userDataDir, tasks: () => [task] },
    { environment: {}, homeDir: userDataDir, fetchImpl, readCredential: async () => ({ accessToken: 'token' }) },
  )
  await usage.refreshAccountUsage('claude')
  expect(brief(usage.get().claude.default!)).toEqual(expected)
  expect(fetchImpl).toHaveBeenCalledWith(
    expect.stringContaining('/api/oauth/usage'),
    expect.objectContaining({ headers: expect.objectContaining({ 'User-Agent': 'Wrenfield/1.0.0' }) }),
  )
})

test('the pass that started last counts, a deferred account keeps its record, and a login forgets it', async () => {
  let ids = ['default', 'gone']
  const source = { ids: () => ids, read: vi.fn<(id: string) => Promise<UsageEntry[1]>>() }
  const usage = createUsageRefresh({ codex: source, claude: source, opencode: source }, () => {})
  /** Starts a refresh, and returns a function that finishes it. */
  function pass(record: UsageEntry[1]) {
    let release = () => {}
    source.read.mockReturnValue(new Promise((resolve) => (release = () => resolve(record))))
    const finished = usage.refreshAccountUsage('codex')
    return () => Promise.all([release(), finished])
  }
  const [old, fresh] = [emptyUsage('unavailable'), emptyUsage('login-required')]

  const [first, second] = [pass(old), pass(fresh)]
  ids = ['default', 'added']
  await second()
  await first()
  await pass(USAGE_DEFERRED)()
  expect(usage.get().codex).toEqual({ default: fresh })

  const overtaken = pass(old)
  usage.invalidateCodexUsage('default')
  await overtaken()
  expect(usage.get().codex).toEqual({})
  expect(await usage.refreshAccountUsage('quorlix')).toEqual({ ok: false, error: '지원하지 않는 공급자예요.' })
})
