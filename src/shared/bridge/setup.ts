/*
 * Declares what the setup window can ask of the main process and which events it receives. Entries
 * built with `change`, `read` or `changeAccounts` admit the setup page alone, while a plain
 * `taskRequest` admits every role in `TASK_PAGES`. An `alias` copies an operation of `agent`, with
 * its roles and refusal, and adds the full name under which it is handled; the handler types leave
 * aliases out, so they need no second handler. That name is an ordinary string which the compiler
 * doesn't compare with the `agent` table, so both must be changed together.
 */
import type { ClaudeApiKeyState, OpencodeState, OpenRouterAccountsState, OpenRouterModel } from '../accounts.js'
import type { WrenfieldState } from '../app-state.js'
import type { AgentDiagnosis, FigmaLoginProgress, FigmaState, HandshakeResult, McpToolInfo } from '../diagnosis.js'
import type { Result } from '../result.js'
import type { ConfigOption, VendorId } from '../sessions.js'
import type { ThemePreference, ThemeTarget } from '../theme.js'
import { type AccountAnswer, agentChat } from './agent-chat.js'
import { agentFrame } from './agent-frame.js'
import { alias, event, request, taskRequest } from './operations.js'

/**
 * Reaches the page through `onMode`. The state from `getState` has `onboardingCompleted` but no
 * field for the mode.
 */
export type SetupMode = 'onboarding' | 'settings'
/** "agents" shows the agent in use and checks its connection. */
export type SetupSection = 'voice' | 'wrenfield-tools' | 'agents'

/**
 * `as const` keeps the literal role; a plain array would be typed `string[]`, which `from` doesn't
 * accept.
 */
const setupWindow = ['setup'] as const
/**
 * Shared by `change` and by the chat page's refusal in `changeAccounts`, so a new wording shows in
 * both.
 */
const CHANGE_IN_SETTINGS = '설정 창에서 변경해 주세요.'
/**
 * Nothing can be inferred from a call without arguments, so each entry names its types. With
 * `Data` left out, as in `setTheme`, the answer is `Result<object>`; `opencodeSave` passes its
 * own.
 */
const change = <Values extends unknown[], Data = object>() =>
  request<Values, Result<Data>>({ from: setupWindow, refusal: { ok: false, error: CHANGE_IN_SETTINGS } })
/**
 * Admits the same page as `change`; only the refusal text differs, speaking of looking up instead
 * of changing.
 */
const read = <Values extends unknown[], Data = object>() =>
  request<Values, Result<Data>>({ from: setupWindow, refusal: { ok: false, error: '설정 창에서 조회해 주세요.' } })
/** The chat page may switch accounts, but neither add nor remove any. */
const changeAccounts = <Values extends unknown[]>() =>
  request<Values, AccountAnswer>({
    from: setupWindow,
    // A function because the text depends on the caller. The chat page is pointed to the settings
    // window, since naming the chat would send it back to where it was just refused. Any other
    // refused role, such as "rail", or null, gets the text that names both places.
    refusal: (role) => ({
      ok: false,
      error: role === 'chat' ? CHANGE_IN_SETTINGS : '설정 또는 채팅 창에서 변경해 주세요.',
    }),
  })
/**
 * `action` decides the other fields: "add" brings a label and the key itself but no id, the other
 * two only the id of an existing entry. The union binds the page's code alone; the handler
 * receives the payload as unknown and has to check it.
 */
type KeyAction = { action: 'add'; label: string; key: string } | { action: 'activate' | 'remove'; id: string }

/** The setup window. */
export const setup = {
  setTheme: change<[target: ThemeTarget, value: ThemePreference]>(),
  quorlixConsent: change<[accepted: boolean]>(),
  computerUse: change<[enabled: boolean]>(),
  autoReview: change<[enabled: boolean]>(),
  getState: alias('agent.getState', agentFrame.getState),

  checkAgent: taskRequest<[vendor: string], AgentDiagnosis>(),
  testHandshake: taskRequest<[vendor: string], HandshakeResult>(),
  listModels: taskRequest<[vendor: string], Result<{ current: string | null; options: ConfigOption['options'] }>>(),
  login: taskRequest<[vendor: string, method?: string, loginId?: string], Result & { code?: string }>(),
  submitLoginCode: alias('agent.submitLoginCode', agentChat.submitLoginCode),
  cancelLogin: alias('agent.cancelLogin', agentChat.cancelLogin),
  logout: taskRequest<[vendor: string], Result>(),
  selectVendor: alias('agent.setVendor', agentChat.setVendor),
  setModel: alias('agent.setModel', agentChat.setModel),
  setOption: alias('agent.setOption', agentChat.setOption),
  selfHealPrompt: taskRequest<
    [payload: { vendor: string; diagnosis?: AgentDiagnosis; handshake?: HandshakeResult | null }],
    string
  >(),
  installCommand: taskRequest<[vendor: string], string | null>(),

  wrenfieldCheck: taskRequest<[], WrenfieldState>(),
  wrenfieldTools: read<[], { tools: McpToolInfo[] }>(),
  wrenfieldOpenLogin: taskRequest<[], Result>(),
  wrenfieldCloseLogin: taskRequest<[], Result>(),
  wrenfieldConnect: alias('agent.connect', agentChat.connect),
  wrenfieldDisconnect: alias('agent.disconnect', agentChat.disconnect),

  opencodeSave: change<[payload: KeyAction], { opencode: OpencodeState; warning?: string }>(),
  openrouterSave: change<[payload: KeyAction], { openrouter: OpenRouterAccountsState }>(),
  openrouterModels: read<[], { verified: string[]; models: OpenRouterModel[] }>(),
  claudeKeySave: change<
    [payload: { action: 'remove' } | { key?: string; enabled?: boolean }],
    { claudeApiKey: ClaudeApiKeyState }
  >(),
  accountAdd: changeAccounts<[vendor: string, label: string]>(),
  accountActivate: alias('agent.accountActivate', agentChat.accountActivate),
  accountRemove: changeAccounts<[vendor: string, id: string]>(),
  refreshAccountUsage: read<[vendor: string]>(),

  complete: taskRequest<[payload: { vendor: VendorId; prompt?: string }], Result>(),
  resetOnboarding: taskRequest<[], Result>(),
  close: taskRequest<[], Result>(),
  /** Resolves to an empty text, or the system's error text. */
  openUserData: taskRequest<[], string>(),
  openExternal: alias('agent.openExternal', agentFrame.openExternal),
  checkUpdate: alias('agent.checkUpdate', agentChat.checkUpdate),
  installUpdate: alias('agent.installUpdate', agentFrame.installUpdate),
  figmaStatus: request<[], FigmaState | null>({ from: setupWindow, refusal: null }),
  figmaLogin: request<[loginId: string], Result>({
    from: setupWindow,
    refusal: { ok: false, error: '설정 창에서 눌러 주세요.' },
  }),

  onState: alias('agent.onState', agentFrame.onState),
  onMode: event<SetupMode>(),
  onSection: event<SetupSection>(),
  onLoginProgress: alias('agent.onLoginProgress', agentChat.onLoginProgress),
  onFigmaLoginProgress: event<FigmaLoginProgress>(),
}
