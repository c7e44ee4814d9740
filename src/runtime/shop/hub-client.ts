import { join } from 'node:path'
import { createTalvern } from '../../hub/talvern.js'
import { createTokenStore } from '../../hub/talvern-token-store.js'
import type { HubStatus } from '../../shared/hub.js'
import type { Services } from '../services.js'
import type { TaskContext } from '../task-context.js'

/**
 * Creates the task's hub client, which logs in as the member of the task's web app, and reports its status to the chat
 * page.
 */
export function createHubClient(
  { config, userDataDir, shell }: Pick<Services, 'config' | 'userDataDir' | 'shell'>,
  {
    getCookie,
    getTenantId,
    sendToChat,
  }: Pick<TaskContext, 'sendToChat'> & { getCookie(): Promise<string>; getTenantId(): string | null },
) {
  let status: HubStatus = { state: 'off', shopMatched: false, role: null }
  const client = createTalvern({
    baseUrl: config.talvernUrl,
    tokenStore: createTokenStore(join(userDataDir, 'talvern-token.bin'), shell.safeStorage),
    getCookie,
    getTenantId,
    deviceName: 'desktop',
    onStatus(next) {
      status = next
      sendToChat('hub.onStatus', next)
    },
  })
  return { ...client, status: () => ({ ...status }) }
}

export type HubClient = ReturnType<typeof createHubClient>
