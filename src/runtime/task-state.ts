import type { AppState } from '../shared/app-state.js'
import { isVendorId, VENDORS, type VendorId } from '../shared/sessions.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { AppContext } from './app-context.js'

/** The environment wins over the stored conversation; the configuration only fills in. */
export function chooseVendor(
  configured: string,
  record: Pick<ConversationRecord, 'vendor'> | null,
  env: NodeJS.ProcessEnv = process.env,
): VendorId {
  return [env.AGENT_VENDOR, record?.vendor, configured].find(isVendorId) ?? 'claude'
}

/** What a task's pages draw before anything has happened. */
export function initialTaskState(
  { shell, config, uiState, getTheme, projects }: AppContext,
  task: { id: string; vendor: VendorId; projectId: string | null },
): AppState {
  return {
    appVersion: shell.app.getVersion(),
    platform: process.platform,
    arch: process.arch,
    theme: getTheme(),
    autoReview: uiState.autoReview(),
    conversationId: task.id,
    vendor: task.vendor,
    vendorLabel: VENDORS[task.vendor].label,
    project: {
      current: task.projectId ? projects.get(task.projectId) : null,
      list: projects.list(),
      isolated: false,
      worktreePath: null,
      worktreeError: null,
    },
    wrenfieldUrl: config.wrenfieldUrl,
    agent: { status: 'idle', mcpConnected: false, error: null },
    update: null,
    turn: { running: false, unseen: false },
  }
}
