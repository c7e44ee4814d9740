import type { Page } from 'playwright-core'
import type { AppState } from '../../src/shared/app-state.js'
import type { AgentDiagnosis } from '../../src/shared/diagnosis.js'
import { BLANK_STATE } from './blank-state.js'
import type { OpenPage, PageOptions } from './page-bench.js'

const models = (...values: string[]) => ({
  current: values[0] ?? null,
  options: values.map((value) => ({ value, name: value, description: null })),
})

export const SETUP_STATE: AppState = {
  ...BLANK_STATE,
  appVersion: '0.5.23',
  platform: 'darwin',
  arch: 'arm64',
  theme: { controls: 'system', wrenfield: 'light', controlsResolved: 'light', wrenfieldResolved: 'light' },
  autoReview: true,
  conversationId: 'one',
  memberId: 'm1',
  vendor: 'claude',
  vendorLabel: 'Claude',
  defaultVendor: 'claude',
  wrenfieldUrl: 'https://shop.example:8443',
  agent: { status: 'ready', mcpConnected: true, error: null },
  turn: { running: false, unseen: false },
  update: null,
  onboardingCompleted: true,
  models: { claude: models('Opus', 'Sonnet'), codex: models('GPT'), opencode: models('opencode-go/one') },
  wrenfield: { status: 'connected', source: 'web', toolCount: 3, error: null },
  agentAccounts: {
    claude: { accounts: [], activeId: null, unsupported: true, error: 'Claude 계정 분리는 아직 지원하지 않아요.' },
    codex: { accounts: [{ id: 'default', label: '기본' }], activeId: 'default' },
  },
  openrouter: { accounts: [], activeId: null, verified: ['deepseek/flash'], defaultModel: 'deepseek/flash' },
  quorlix: { supported: true, consented: false },
  computerUse: { supported: true, enabled: false },
}

export const LOGGED_IN: AgentDiagnosis = {
  code: 'ok',
  binary: { ok: true },
  version: '2.1.0',
  auth: { loggedIn: true, method: '구독' },
}
export const LOGGED_OUT: AgentDiagnosis = {
  code: 'login_required',
  binary: { ok: true },
  version: '2.1.0',
  copy: {
    code: 'login_required',
    title: '먼저 로그인해 주세요',
    detail: '브라우저에서 로그인하면 이어져요.',
    actions: ['login'],
  },
}

/** A promise that the test resolves later. */
export function later<Value>() {
  let give = (_value: Value) => {}
  const answer = new Promise<Value>((resolve) => {
    give = resolve
  })
  return { answer, give }
}

/** Opens the setup page on a bench, with a fake main process in which everything succeeds by default. */
export async function openSetupPage(
  bench: { open(name: string, options: PageOptions): Promise<OpenPage> },
  { state: changes, answers, ...options }: PageOptions & { state?: Partial<AppState> } = {},
) {
  let state = { ...SETUP_STATE, ...changes }
  const opened = await bench.open('setup', {
    viewport: { width: 980, height: 720 },
    ...options,
    answers: {
      'setup.getState': () => state,
      'setup.checkAgent': () => LOGGED_IN,
      'setup.testHandshake': () => ({ ok: true, ms: 1234 }),
      'setup.wrenfieldCheck': () => state.wrenfield,
      'setup.login': () => ({ ok: true }),
      ...answers,
    },
  })
  const { page, calls, send } = opened
  await page.locator('nav:not([hidden])').waitFor()
  const button = (name: string, within: Pick<Page, 'getByRole'> = page) =>
    within.getByRole('button', { name, exact: true })
  return {
    ...opened,
    button,
    sees: (text: string | RegExp) => page.getByText(text, { exact: true }).filter({ visible: true }).waitFor(),
    /** The values of each call of a `setup` operation. */
    sent: (name: string) => calls.filter(([called]) => called === `setup.${name}`).map(([, ...values]) => values),
    push(next: Partial<AppState>) {
      state = { ...state, ...next }
      return send('setup.onState', state)
    },
    /** Unfolds a panel of the agents tab. */
    async panel(name: string) {
      await button('에이전트').click()
      const panel = page.locator('.panel', { has: page.locator('summary').getByText(name, { exact: true }) })
      await panel.locator('summary').click()
      return panel
    },
  }
}
