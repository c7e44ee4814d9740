import { homedir } from 'node:os'
import { join } from 'node:path'
import {
  createKnowledgeContext,
  type KnowledgeTurn,
  knowledgeForTurn,
  knowledgeHookInstalled,
} from '../../hub/knowledge-context.js'
import { createTalvern } from '../../hub/talvern.js'
import { createTokenStore } from '../../hub/talvern-token-store.js'
import type { HubStatus } from '../../shared/hub.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import type { TaskContext } from '../task-context.js'

/** Brings what the agent server knows about the task's shop into its prompts, logged in as the web app's user. */
export function createShopKnowledge(
  { config, userDataDir, shell }: Pick<Services, 'config' | 'userDataDir' | 'shell'>,
  {
    getCookie,
    getTenantId,
    features,
    sendToChat,
  }: Pick<TaskContext, 'features' | 'sendToChat'> & { getCookie(): Promise<string>; getTenantId(): string | null },
) {
  let hubStatus: HubStatus = { state: 'off', shopMatched: false, role: null }
  const hub = createTalvern({
    baseUrl: config.talvernUrl,
    tokenStore: createTokenStore(join(userDataDir, 'talvern-token.bin'), shell.safeStorage),
    getCookie,
    getTenantId,
    deviceName: 'desktop',
    onStatus(status) {
      hubStatus = status
      sendToChat('hub.onStatus', status)
    },
  })
  const context = createKnowledgeContext({
    hub,
    hookInstalled: () => knowledgeHookInstalled(join(homedir(), '.claude', 'settings.json')),
    log: (type, data) => void runStep('diagnostics', () => features().diagnostics.record(type, data)),
  })

  return {
    hub,
    hubStatus: () => ({ ...hubStatus }),
    /** What stands before a request; empty when there is nothing to tell. */
    forTurn: (session: { userCancelled: boolean }, turn: Omit<KnowledgeTurn, 'tenantId' | 'isPrivate'>) =>
      knowledgeForTurn(context, session, {
        ...turn,
        tenantId: getTenantId() ?? '',
        isPrivate: features().diagnostics.isPrivate(),
      }),
    dispose: hub.dispose,
  }
}
