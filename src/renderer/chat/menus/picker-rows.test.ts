/*
 * Checks the picker's rows as plain strings, without a page. A helper turns each row into one line
 * of text, so that order, check marks and details are compared together.
 */
import { expect, test } from 'vitest'
import { stateWith } from '../../../../test/support/blank-state.js'
import { matchesSearch, type PickerRow, vendorMenuRows } from './picker-rows.js'

const account = (id: string) => ({ id, label: id.toUpperCase(), maskedKey: '' })
const choice = (value: string, name = '') => ({ value, name, description: null })
const weekly = { limitId: 'w', limitName: null, durationMinutes: 10_080, usedPercent: 27, resetsAt: null }
/**
 * Claude is in use unless `state` says otherwise, so the other vendors' lists end in a switch row
 * when they have no models. A chosen row reads like '✓ B (details)'.
 */
const rows = (vendor: 'claude' | 'codex' | 'opencode', state: object) =>
  vendorMenuRows(stateWith({ vendor: 'claude', ...state }), vendor).map((row) =>
    'text' in row ? row.text : `${row.isChosen ? '✓ ' : ''}${row.name}${row.details && ` (${row.details})`}`,
  )

test.each([
  ['no change', null, ['A (주간 27% 사용)', '✓ B (사용량 조회 불가)']],
  [
    'a change that waits for the turn',
    { vendor: 'codex', activeId: 'a', selectedId: 'b' },
    ['✓ A (현재 작업 중 · 주간 27% 사용)', 'B (현재 작업 후 전환 · 사용량 조회 불가)'],
  ],
  ['a change elsewhere', { vendor: 'opencode' }, ['A (주간 27% 사용)', '✓ B (사용량 조회 불가)']],
])('accounts with %s', (_name, accountChangePending, expected) => {
  const state = {
    agentAccounts: { codex: { accounts: [account('a'), account('b')], activeId: 'b' } },
    accountUsage: { codex: { a: { status: 'ok', windows: [weekly] } } },
    accountChangePending,
  }
  expect(rows('codex', state)).toEqual(['계정', ...expected, 'Codex로 전환'])
})

test('models of OpenRouter stand below those of OpenCode, each once', () => {
  // ' kimi/k3 ' is trimmed and the empty name dropped; 'openrouter/kimi/k3' has the same id as the
  // first, so the first spelling stays. The default 'qwen/q4' matches its prefixed form. The
  // current model isn't verified but is added at the end without its prefix.
  const state = {
    models: { opencode: { current: 'openrouter/old/model', options: [choice('opencode-go/glm', 'GLM')] } },
    openrouter: {
      accounts: [account('k')],
      activeId: 'k',
      verified: [' kimi/k3 ', '', 'openrouter/kimi/k3', 'openrouter/qwen/q4'],
      defaultModel: 'qwen/q4',
    },
  }
  expect(rows('opencode', state)).toEqual([
    'GLM',
    'OpenRouter 모델',
    'kimi/k3',
    'openrouter/qwen/q4 · 기본값',
    '✓ old/model',
  ])
  // No account has the id 'gone', so neither the verified models nor the current one are listed.
  const withoutKey = { openrouter: { ...state.openrouter, activeId: 'gone' } }
  expect(rows('opencode', withoutKey)).toEqual(['OpenCode로 전환', 'OpenRouter 모델', 'OpenRouter 키를 설정해 주세요'])
})

test('a search looks at models only', () => {
  const model: PickerRow = { kind: 'model', value: 'claude-opus', name: 'Opus 5.5', details: '', isChosen: false }
  // The four queries cover an empty one, capitals with spaces around them, a part found only in
  // the value, and no match.
  const found = (row: PickerRow) => ['', ' OPUS ', 'claude-', 'sonnet'].map((query) => matchesSearch(row, query))
  expect(found(model)).toEqual([true, true, true, false])
  expect(found({ kind: 'heading', text: '모델' })).toEqual([true, true, true, true])
})
