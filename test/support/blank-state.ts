import type { AppState } from '../../src/shared/app-state.js'

/** The fields of a task's state that most tests don't care about: no project, no accounts, no models. */
export const BLANK_STATE = {
  agent: { status: 'idle', mcpConnected: false, error: null },
  turn: { running: false, unseen: false },
  wrenfield: { status: 'connected', source: null, toolCount: null, error: null },
  project: { current: null, list: [], isolated: false, worktreePath: null, worktreeError: null },
  models: {},
  sessionOptions: {},
  accountUsage: { claude: {}, codex: {}, opencode: {} },
  agentAccounts: { claude: { accounts: [], activeId: null }, codex: { accounts: [], activeId: null } },
  opencode: { accounts: [], activeId: null, binPath: null, plan: 'go', planSource: 'login' },
  openrouter: { accounts: [], activeId: null, verified: [], defaultModel: '' },
  claudeApiKey: { hasKey: false, enabled: false, error: null },
  accountChangePending: null,
  quorlix: { supported: false, consented: false },
} satisfies Partial<AppState>

/** A state of which the test names what it is about. */
export const stateWith = (fields: Partial<Record<keyof AppState, unknown>>) =>
  ({ ...BLANK_STATE, ...fields }) as AppState
