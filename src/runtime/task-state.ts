import { supported } from '../drivers/quorlix/quorlix-engine.js'
import type { AccountsState } from '../shared/accounts.js'
import { type AgentStatus, type AppState, FAILED_STATUSES } from '../shared/app-state.js'
import { isVendorId, VENDORS, type VendorId } from '../shared/sessions.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { TaskActivity } from '../tasks/task-activity.js'
import type { Services } from './services.js'

/** A stored conversation keeps its agent. For a new one, the environment has priority over the user's last choice. */
export function chooseVendor(
  { config, onboarding }: Pick<Services, 'config' | 'onboarding'>,
  record: Pick<ConversationRecord, 'vendor'> | null,
  env: NodeJS.ProcessEnv = process.env,
): VendorId {
  const candidates = [record?.vendor, env.AGENT_VENDOR, onboarding.read().vendor, config.vendor]
  return candidates.find(isVendorId) ?? 'claude'
}

/** The app-wide settings that a task's pages draw, and that change nothing else in the task. */
export const settingsOf = ({ uiState, ...services }: Pick<Services, 'uiState' | 'config' | 'onboarding'>) =>
  ({ autoReview: uiState.autoReview(), defaultVendor: chooseVendor(services, null) }) satisfies Partial<AppState>

/** What a task's pages draw before anything has happened. */
export function initialTaskState(
  {
    shell,
    config,
    uiState,
    onboarding,
    getTheme,
  }: Pick<Services, 'shell' | 'config' | 'uiState' | 'onboarding' | 'getTheme'>,
  task: { id: string; memberId: string | null; vendor: VendorId; project: AppState['project'] },
  accounts: AccountsState,
): AppState {
  return {
    appVersion: shell.app.getVersion(),
    platform: process.platform,
    arch: process.arch,
    theme: getTheme(),
    ...settingsOf({ uiState, config, onboarding }),
    conversationId: task.id,
    memberId: task.memberId,
    vendor: task.vendor,
    vendorLabel: VENDORS[task.vendor].label,
    project: task.project,
    wrenfieldUrl: config.wrenfieldUrl,
    agent: { status: 'idle', mcpConnected: false, error: null },
    wrenfield: { status: 'checking', source: null, toolCount: null, error: null },
    onboardingCompleted: onboarding.isCompleted(),
    quorlix: { supported: supported(), consented: onboarding.hasQuorlixConsent() },
    computerUse: { supported: false, enabled: false },
    ...accounts,
    accountChangePending: null,
    models: {},
    sessionOptions: {},
    update: null,
    turn: { running: false, unseen: false },
  }
}

/** Updates the task list when the status of the agent's session changes. */
export function createAgentFollower(activity: TaskActivity) {
  let last: AgentStatus = 'idle'
  return ({ agent: { status } }: AppState) => {
    if (status === last) return
    last = status
    if (status === 'starting') activity.starting()
    else if (status === 'ready') activity.ready()
    else if (FAILED_STATUSES.includes(status)) activity.fail()
  }
}

/** The model in use and its name; both null until the vendor has reported them. */
export function currentModel({ vendor, models }: AppState): { model: string | null; modelName: string | null } {
  const { current = null, options = [] } = models[vendor] ?? {}
  return { model: current, modelName: options.find(({ value }) => value === current)?.name ?? current }
}
