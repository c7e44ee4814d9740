import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { secretStorage } from '../../test/support/secret-storage.js'
import { makeAgentAccounts } from './agent-accounts.js'
import { publicClaudeAccount } from './claude-account.js'
import { makeClaudeApiKey } from './claude-api-key.js'
import { makeOpenRouterAccounts, openRouterProfileDir } from './openrouter-accounts.js'
import { fetchAllModels } from './openrouter-models.js'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'accounts-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const everythingOnDisk = () =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
    .join()
function writeList(path: string, text: string) {
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'accounts.json'), text)
}

test('each Codex account has a home of its own, which outlives its removal', () => {
  const store = makeAgentAccounts(folder)
  expect(store.home('codex')).toBe(join(folder, 'codex'))
  const work = store.add('codex', '  업무 ')
  const home = store.home('codex')
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toBe('cli_auth_credentials_store = "file"\n')
  // A second running copy, which the first one's next change must not undo.
  const other = makeAgentAccounts(folder)
  expect(other.home('codex')).toBe(home)
  other.add('codex', '개인')
  store.activate('codex', work)
  expect(store.state().codex.accounts.map(({ label }) => label)).toEqual(['기본 계정', '업무', '개인'])
  store.remove('codex', work)
  expect(store.state().codex.activeId).toBe('default')
  expect(readdirSync(home)).toEqual(['config.toml'])

  expect(() => store.remove('codex', 'default')).toThrow('기본 계정은 지울 수 없어요.')
  expect(() => store.activate('codex', '../../home')).toThrow('계정을 찾지 못했어요.')
  expect(() => store.add('claude', '업무')).toThrow('지원하지 않아요')
  expect(() => store.add('codex', '가'.repeat(61))).toThrow('1~60자')
})

const entry = (id: string, label = '계정') => ({ id, label })
test.each([
  '{broken',
  { accounts: [entry('default')], activeId: 'gone' },
  { accounts: [entry('default')], activeId: null },
  { accounts: [entry('default'), entry('default')], activeId: 'default' },
  { accounts: [entry('default'), entry('../outside')], activeId: 'default' },
  { accounts: [entry('default', 'x'.repeat(61))], activeId: 'default' },
])('a damaged Codex list is kept and reported: %j', (list) => {
  const text = typeof list === 'string' ? list : JSON.stringify(list)
  writeList(join(folder, 'agent-accounts'), text)
  const store = makeAgentAccounts(folder)
  expect(store.state().codex).toMatchObject({ accounts: [], unsupported: true, error: expect.stringContaining('보존') })
  expect(() => store.home('codex')).toThrow('보존')
  expect(() => store.add('codex', '업무')).toThrow('보존')
  expect(everythingOnDisk()).toBe(text)
})

test.each([secretStorage, null])('no key is on disk in the clear, with or without encryption', (storage) => {
  const openrouter = makeOpenRouterAccounts(folder, storage)
  const claude = makeClaudeApiKey(folder, storage)
  const id = openrouter.saveOpenRouterAccount('업무', ' sk-or-v1-secret-1 ')
  claude.save({ key: 'sk-ant-secret', enabled: true })
  expect(openrouter.state().openrouter.accounts).toEqual([{ id, label: '업무', maskedKey: 'sk-or-v... 길이 17' }])
  expect([openrouter.activeKey(), claude.env()]).toEqual(['sk-or-v1-secret-1', { ANTHROPIC_API_KEY: 'sk-ant-secret' }])
  expect(everythingOnDisk()).not.toContain('secret')
  expect(makeOpenRouterAccounts(folder, storage).activeKey()).toBe(storage && 'sk-or-v1-secret-1')
  expect(makeClaudeApiKey(folder, storage).state().enabled).toBe(storage !== null)
  if (storage) expect(statSync(join(openRouterProfileDir(folder), id, 'auth.json')).mode & 0o777).toBe(0o600)
})

test('the first OpenRouter account that is left takes over, and an id is never a path', () => {
  writeFileSync(join(folder, 'auth.json'), JSON.stringify({ openrouter: { key: 'outside' } }))
  writeList(openRouterProfileDir(folder), JSON.stringify({ accounts: [entry('../..')], activeId: null }))
  const store = makeOpenRouterAccounts(folder, secretStorage)
  store.remove(store.saveOpenRouterAccount('업무', 'key'))
  expect([store.state().openrouter.activeId, store.activeKey()]).toEqual(['../..', null])
  expect(() => store.saveOpenRouterAccount('업무', '  ')).toThrow('OpenRouter 키를 입력해 주세요.')
})

test("Claude's key and its mode change apart, and a mode change never replaces an unreadable file", () => {
  writeFileSync(join(folder, 'claude-api-key.bin'), 'unreadable')
  const store = makeClaudeApiKey(folder, secretStorage)
  expect(store.state().error).toContain('읽지 못했어요')
  expect(() => store.save({ enabled: false })).toThrow('읽지 못했어요')
  store.save({ key: 'first' })
  expect([store.state(), store.env()]).toEqual([{ hasKey: true, enabled: false, error: null }, {}])
  expect(everythingOnDisk()).toContain('unreadable')
  store.save({ enabled: true })
  store.save({ key: 'second' })
  expect(store.env()).toEqual({ ANTHROPIC_API_KEY: 'second' })
  expect(() => store.save({ key: ' ' })).toThrow('API 키를 입력해 주세요.')
  store.remove()
  expect(() => store.save({ enabled: true })).toThrow('먼저 API 키를 등록해 주세요.')
})

test('a Claude account loses whatever could point to a credential', () => {
  const secret = { tokenSource: '/home/me/token', apiKeySource: '/home/me/key' }
  expect(publicClaudeAccount({ ...secret, email: ' me@shop.example ' })).toEqual({ email: 'me@shop.example' })
  expect(publicClaudeAccount(secret)).toBeNull()
})

test('the model list is fetched once a day, and a failure is not kept', async () => {
  const data = [{ id: 'a', supported_parameters: ['tools'], context_length: 8 }, { id: 'b' }]
  const fetchImpl = vi.fn(async () => Response.json({ data })).mockResolvedValueOnce(new Response('', { status: 500 }))
  const cache = { at: 0, list: null }
  await expect(fetchAllModels({ cache, fetchImpl })).rejects.toThrow('models 500')
  expect(await fetchAllModels({ cache, fetchImpl })).toEqual([
    { id: 'a', tools: true, context: 8 },
    { id: 'b', tools: false, context: null },
  ])
  await fetchAllModels({ cache, fetchImpl })
  expect(fetchImpl).toHaveBeenCalledTimes(2)
  cache.at -= 24 * 3_600_000
  await fetchAllModels({ cache, fetchImpl })
  expect(fetchImpl).toHaveBeenCalledTimes(3)
})
