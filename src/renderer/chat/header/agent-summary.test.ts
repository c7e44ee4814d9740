import { expect, test } from 'vitest'
import type { AppState } from '../../../shared/app-state.js'
import { projectDisplay, summarizeAgent } from './agent-summary.js'
import { connectCard } from './connect-card.js'

const choice = (value: string, name: string, description: string | null = null) => ({ value, name, description })
const claude = {
  vendor: 'claude',
  vendorLabel: 'Claude',
  agent: { status: 'ready' },
  models: { claude: { current: 'default', options: [choice('default', 'Default', 'claude-opus-5-5')] } },
  sessionOptions: { claude: [{ id: 'effort', category: null, current: 'high', options: [choice('high', 'High')] }] },
  wrenfield: { status: 'connected', toolCount: 214 },
}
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
const openrouter = {
  vendor: 'opencode',
  vendorLabel: 'OpenCode',
  agent: { status: 'ready' },
  models: { opencode: { current: 'openrouter/kimi/k3 (free)', options: [] } },
  wrenfield: { status: 'disconnected' },
}

test.each([
  [claude, 'Claude Opus 5.5 · 높음', 'ok', '에이전트·모델 선택 · Claude\nClaude 준비됨\n렌필드 도구 214개'],
  [codex, 'Codex (전환 대기)', 'warn', '에이전트·모델 선택 · Codex · 계정 가게\n계정 변경 반영 중'],
  [openrouter, 'kimi/k3', 'danger', '에이전트·모델 선택 · OpenCode\nOpenCode 준비됨\n렌필드 미연결'],
])('what the model button says: %#', (state, name, tone, title) => {
  expect(summarizeAgent(state as unknown as AppState)).toMatchObject({ name, tone, title })
})

test.each([
  [undefined, '마케팅'],
  [{ current: { name: '스킨', path: '/shop/skin' } }, '스킨'],
  [{ current: { name: '봄', path: null } }, '봄 · 분류'],
  [{ current: { name: '스킨', path: '/shop/skin' }, isolated: true }, '스킨 · 별도 공간'],
  [{ current: null, isolated: true, worktreeError: '없어요' }, '작업 공간 · 복구 필요'],
])('the folder of a task: %#', (project, name) => {
  expect(projectDisplay(project as AppState['project']).name).toBe(name)
})

test.each([
  [{ agent: { status: 'ready' } }, undefined],
  [{ agent: { status: 'ready' }, wrenfield: { status: 'checking' } }, undefined],
  [{ agent: { status: 'ready' }, wrenfield: { status: 'disconnected' } }, ['connect', '지금 로그인한 계정으로 바로']],
  [{ agent: { status: 'closed', error: '꺼졌어요.' }, wrenfield: { status: 'disconnected' } }, ['reopen', '꺼졌어요.']],
  [{ agent: { status: 'failed' } }, ['reopen', '로그인한 뒤']],
  [{ agent: { status: 'failed' }, onboardingCompleted: true }, ['settings', '설정 창에서 로그인하면']],
  [{ agent: { status: 'ready' }, onboardingCompleted: false }, ['settings', '설정 창에서 에이전트와']],
])('what the user is asked to do: %#', (state, expected) => {
  const card = connectCard({ vendor: 'claude', ...state } as AppState, { settings: 'onboardingCompleted' in state })
  expect([card?.action, card?.body]).toEqual(
    expected ? [expected[0], expect.stringContaining(expected[1]!)] : [undefined, undefined],
  )
})
