import { expect, test } from 'vitest'
import type { ProgramResult } from '../base/run-program.js'
import type { VendorBinary } from '../shared/diagnosis.js'
import { checkAgent } from './check-agent.js'
import { parseClaudeAuthStatus, parseCodexLoginStatus, parseOpencodeAuthList } from './login-status.js'

const out = { loggedIn: false, method: null }

test.each([
  ['garbage', out],
  [{ loggedIn: 'true', authMethod: 'claude.ai' }, out],
  [
    {
      loggedIn: true,
      authMethod: 'claude.ai',
      email: ' a@b.kr ',
      orgName: '담솔',
      subscriptionType: 'max',
      apiProvider: 'firstParty',
      accessToken: 'secret',
    },
    {
      loggedIn: true,
      method: '구독',
      email: 'a@b.kr',
      organization: '담솔',
      subscriptionType: 'max',
      apiProvider: 'firstParty',
    },
  ],
  [
    { loggedIn: true, authMethod: 'api_key', email: 7, organization: 'o'.repeat(200), apiProvider: 'other' },
    { loggedIn: true, method: 'API 키', organization: 'o'.repeat(100) },
  ],
])("reads Claude's status %#", (status, expected) => {
  expect(parseClaudeAuthStatus(typeof status === 'string' ? status : JSON.stringify(status))).toEqual(expected)
})

test.each([
  ['Logged in using ChatGPT', { loggedIn: true, method: 'ChatGPT' }],
  ['Logged in using an API key - sk-proj-1', { loggedIn: true, method: 'API 키' }],
  ['\n API key configured - ***\nAuthentication is checked later.', { loggedIn: true, method: 'API 키' }],
  ['Not logged in', out],
  ['', out],
])("reads Codex's status %j", (text, expected) => expect(parseCodexLoginStatus(text)).toEqual(expected))

test.each([
  ['┌  Credentials\r\n●  Nvidia \x1b[90mapi\r\n●  OpenCode Go api\n└  2 credentials', 'Go 로그인', 2],
  ['●  OpenCode Zen oauth', 'Zen 로그인', 1],
  ['●  Nvidia api', 'Nvidia 로그인', 1],
  ['OpenCode Go  OpenCode Go 2   stored', 'Go 로그인', 1],
  ['└  0 credentials stored\n2 credentials stored', null, 0],
])("reads OpenCode's list %j", (text, method, count) => {
  const status = parseOpencodeAuthList(text)
  expect([status.loggedIn, status.method, status.providers?.length]).toEqual([count > 0, method, count])
})

const binary: VendorBinary = {
  ok: true,
  command: '/bin/tool',
  args: [],
  source: 'cli',
  label: '',
  version: null,
  checkedPaths: [],
  skipped: [],
}
const fails = (reason: 'missing' | 'start' | 'timeout') => ({ code: null, failure: { reason, message: 'EACCES' } })
const jsonList = JSON.stringify([{ id: 'opencode go', connections: [{ id: 'c1', type: 'credential' }] }])

test.each<['claude' | 'opencode', Record<string, Partial<ProgramResult>>, object, object]>([
  ['claude', { '--version': fails('missing') }, {}, { code: 'binary_missing' }],
  ['claude', { '--version': fails('start') }, {}, { code: 'spawn_failed', error: 'EACCES' }],
  ['claude', { '--version': fails('timeout') }, {}, { code: 'spawn_failed', error: expect.stringContaining('10초') }],
  [
    'claude',
    { 'auth status --json': fails('timeout') },
    {},
    { code: 'spawn_failed', error: expect.stringContaining('10초'), auth: null, version: '2.1.241' },
  ],
  ['claude', {}, { apiKey: 'key' }, { code: 'login_required' }],
  ['opencode', {}, { apiKey: 'key', apiKeyLabel: '가게' }, { code: 'ok', auth: { method: '가게', verified: false } }],
  ['opencode', { 'auth list --format json': { stdout: jsonList } }, {}, { code: 'ok', auth: { method: 'Go 로그인' } }],
  ['opencode', { 'auth list': { code: 0, stderr: '●  OpenCode Go api' } }, {}, { code: 'ok' }],
  ['opencode', { 'auth list': { code: 0 } }, {}, { code: 'login_required' }],
  ['opencode', { 'auth list': { code: 2 } }, {}, { code: 'spawn_failed', error: expect.stringContaining('코드 2') }],
])('checks %s %#', async (vendor, results, options, expected) => {
  const run = async (_command: string, args: readonly string[]) => ({
    code: 1,
    stdout: '',
    stderr: args[0] === '--version' ? '2.1.241 (tool)' : '',
    ...results[args.join(' ')],
  })
  const diagnosis = await checkAgent(vendor, { env: {}, ...options }, { run, resolveBinary: async () => binary })
  expect(diagnosis).toMatchObject(expected)
})
