import { homedir } from 'node:os'
import { join } from 'node:path'
import { createTalvern } from '../../accounts/talvern.js'
import { createTokenStore } from '../../accounts/talvern-token-store.js'
import {
  createKnowledgeContext,
  type KnowledgeTurn,
  knowledgeForTurn,
  knowledgeHookInstalled,
} from '../../product/knowledge-context.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import type { TaskContext } from '../task-context.js'
import { type IdentityStep, memberOf } from './identity-watch.js'

/** Brings what the agent server knows about the task's shop into its prompts, logged in as the web app's user. */
export function createShopKnowledge(
  { config, userDataDir, shell }: Pick<Services, 'config' | 'userDataDir' | 'shell'>,
  {
    getCookie,
    getTenantId,
    features,
  }: Pick<TaskContext, 'features'> & { getCookie(): Promise<string>; getTenantId(): string | null },
) {
  const hub = createTalvern({
    baseUrl: config.talvernUrl,
    tokenStore: createTokenStore(join(userDataDir, 'talvern-token.bin'), shell.safeStorage),
    getCookie,
    getTenantId,
    deviceName: 'desktop',
  })
  const context = createKnowledgeContext({
    hub,
    hookInstalled: () => knowledgeHookInstalled(join(homedir(), '.claude', 'settings.json')),
    log: (type, data) => void runStep('diagnostics', () => features().diagnostics.record(type, data)),
  })

  async function follow({ previous, key }: IdentityStep) {
    if (key === null) return hub.forgetIdentity()
    if (previous === key) return
    if (previous === undefined) return hub.connect()
    if (memberOf(previous) === memberOf(key)) return hub.syncShop()
    await hub.forgetIdentity()
    await hub.connect()
  }

  return {
    /** The web app's user or shop may be another one now. */
    follow(step: IdentityStep) {
      follow(step).catch((error) => console.warn('[hub] 신원 따라가기 실패:', error.message))
    },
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

export type ShopKnowledge = ReturnType<typeof createShopKnowledge>
