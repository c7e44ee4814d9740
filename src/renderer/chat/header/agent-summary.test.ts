/*
 * Checks, with table rows of partial states, the Korean texts and tone derived for the agent
 * button and the label of a task's folder. `stateWith` turns each agent row into a state for
 * `summarizeAgent`, while folder rows go straight to `projectDisplay`.
 */
import { expect, test } from 'vitest'
import { stateWith } from '../../../../test/support/blank-state.js'
import type { AppState } from '../../../shared/app-state.js'
import { projectDisplay, summarizeAgent } from './agent-summary.js'

const choice = (value: string, name: string, description: string | null = null) => ({ value, name, description })
/**
 * The current option is named only 'Default', so the expected 'Claude Opus 5.5' has to come from
 * its description, 'claude-opus-5-5'.
 */
const claude = {
  vendor: 'claude',
  vendorLabel: 'Claude',
  agent: { status: 'ready' },
  models: { claude: { current: 'default', options: [choice('default', 'Default', 'claude-opus-5-5')] } },
  sessionOptions: { claude: [{ id: 'effort', category: null, current: 'high', options: [choice('high', 'High')] }] },
  wrenfield: { status: 'connected', toolCount: 214 },
}
/**
 * While a change is pending, the title names the pending `activeId` 'a' (가게), although the account
 * list already has 'b' active.
 */
const codex = {
  vendor: 'codex',
  vendorLabel: 'Codex',
  agent: { status: 'refreshing' },
  agentAccounts: {
    codex: {
      accounts: [
        { id: 'a', label: '가게' },
        { id: 'b', label: '집' },
      ],
      activeId: 'b',
    },
  },
  accountChangePending: { vendor: 'codex', activeId: 'a', selectedId: 'b' },
}
/**
 * With no options to look up, the id itself is shortened: 'openrouter/kimi/k3 (free)' becomes
 * 'kimi/k3'. The tone is 'danger' even though the agent is ready.
 */
const openrouter = {
  vendor: 'opencode',
  vendorLabel: 'OpenCode',
  agent: { status: 'ready' },
  models: { opencode: { current: 'openrouter/kimi/k3 (free)', options: [] } },
  wrenfield: { status: 'disconnected' },
}

test.each([
  [
    claude,
    'Claude Opus 5.5 · 높음',
    'ok',
    '에이전트·모델 선택 · Claude · Claude Opus 5.5 · 높음\nClaude 준비됨\n렌필드 도구 214개',
  ],
  [codex, 'Codex (전환 대기)', 'warn', '에이전트·모델 선택 · Codex · 계정 가게\n계정 변경 반영 중\n렌필드 연결됨'],
  [openrouter, 'kimi/k3', 'danger', '에이전트·모델 선택 · OpenCode · kimi/k3\nOpenCode 준비됨\n렌필드 미연결'],
])('what the model button says: %#', (state, name, tone, title) => {
  expect(summarizeAgent(stateWith(state))).toMatchObject({ name, tone, title })
})

test.each([
  [{ current: null }, '마케팅'],
  [{ current: { name: '스킨', path: '/shop/skin' } }, '스킨'],
  [{ current: { name: '봄', path: null } }, '봄 · 분류'],
  [{ current: { name: '스킨', path: '/shop/skin' }, isolated: true }, '스킨 · 별도 공간'],
  [{ current: null, isolated: true, worktreeError: '없어요' }, '작업 공간 · 복구 필요'],
])('the folder of a task: %#', (project, name) => {
  // The cast lets a row give only the fields its case needs.
  expect(projectDisplay(project as AppState['project']).name).toBe(name)
})
