import { expect, test } from 'vitest'
import { describeDiagnosis } from './diagnosis-copy.js'
import { buildSelfHealPrompt } from './self-heal-prompt.js'

test.each([
  ['binary_missing', 'claude', '도구 구성 요소를 찾을 수 없어요', ['recheck', 'prompt', 'install']],
  ['binary_missing', 'codex', '도구 구성 요소를 찾을 수 없어요', ['recheck', 'prompt']],
  ['binary_missing', 'opencode', 'OpenCode를 찾을 수 없어요', ['recheck', 'install', 'prompt']],
  ['handshake_timeout', 'opencode', '도구가 응답하지 않아요', ['recheck', 'prompt']],
  ['constructor', 'claude', '알 수 없는 문제가 있어요', ['recheck', 'prompt']],
])('%s of %s has its words and buttons', (code, vendor, title, actions) => {
  expect(describeDiagnosis(code, '도구', vendor)).toMatchObject({ title, actions })
})

const computer = { appVersion: '0.1.1', platform: 'darwin', arch: 'arm64', homedir: '/Users/me' }

test('the prompt carries the diagnosis, but no home folder, key, token or e-mail address', () => {
  const prompt = buildSelfHealPrompt({
    ...computer,
    vendor: 'claude',
    diagnosis: {
      code: 'spawn_failed',
      error: '/Users/me/.local/bin/claude refused sk-ant-api03-secret of jimin@shop.example',
      auth: { loggedIn: true, method: '구독', email: 'jimin@shop.example', organization: '담솔' },
      binary: {
        ok: false,
        checkedPaths: ['/Users/me/a', '/b'],
        skipped: [{ path: '/Users/me/old', reason: '오래됨' }],
      },
    },
    handshake: {
      ok: false,
      code: 'handshake_failed',
      error: '{"refresh_token":"secret"} eyJa.eyJsecret.b oc_secret_1234',
    },
  })
  expect(prompt).not.toMatch(/\/Users\/me|secret|jimin|담솔/)
  const parts = [
    '0.1.1 (macOS arm64)',
    '~/.local/bin/claude',
    '~/a, /b',
    '~/old (오래됨)',
    '로그인됨(구독)',
    '찾지 못함',
  ]
  for (const part of [...parts, '실패 handshake_failed']) expect(prompt).toContain(part)
})

test('the prompt names only the commands that exist, and survives anything that a page sends', () => {
  const diagnosis = { binary: { ok: true, command: '/Users/me/bin/opencode2', args: [] } }
  const prompt = buildSelfHealPrompt({ ...computer, vendor: 'opencode', diagnosis })
  expect(prompt).toContain('`opencode2 auth list`')
  expect(prompt).not.toContain('opencode auth')
  const codex = { ...computer, vendor: 'codex', diagnosis: { binary: 7, auth: [] } } as const
  expect(buildSelfHealPrompt(codex)).toContain('확인 못 함')
  expect(buildSelfHealPrompt({ ...codex, platform: 'win32' })).not.toContain('자동으로 이어받아요')
})
