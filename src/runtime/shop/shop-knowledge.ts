import { homedir } from 'node:os'
import { join } from 'node:path'
import {
  createKnowledgeContext,
  type KnowledgeTurn,
  knowledgeForTurn,
  knowledgeHookInstalled,
} from '../../hub/knowledge-context.js'
import { runStep } from '../run-step.js'
import type { TaskContext } from '../task-context.js'
import type { Member } from './member-shops.js'

/** Adds what the hub knows about the task's shop to its prompts. */
export function createShopKnowledge(
  { features }: Pick<TaskContext, 'features'>,
  getMember: () => Member | null,
  getTenantId: () => string | null,
) {
  const context = createKnowledgeContext({
    hub: { knowledgeContext: async (request) => getMember()?.hub.knowledgeContext(request) },
    hookInstalled: () => knowledgeHookInstalled(join(homedir(), '.claude', 'settings.json')),
    log: (type, data) => void runStep('diagnostics', () => features().diagnostics.record(type, data)),
  })

  return {
    /** The prefix of a request; empty when the hub knows nothing that fits. */
    forTurn: (session: { userCancelled: boolean }, turn: Omit<KnowledgeTurn, 'tenantId' | 'isPrivate'>) =>
      knowledgeForTurn(context, session, {
        ...turn,
        tenantId: getTenantId() ?? '',
        isPrivate: features().diagnostics.isPrivate(),
      }),
  }
}
