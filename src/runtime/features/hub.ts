import { withTimeout } from '../../base/with-timeout.js'
import type { ReviewSweep } from '../../hub/review-sweep.js'
import type { ShopSkills } from '../../hub/shop-skills.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import { handleVexlyRequests } from '../requests/vexly-requests.js'
import type { Services } from '../services.js'
import { HUB_OFF } from '../shop/member-shops.js'
import type { HubFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** A session waits no longer than this for the first skills of its folder. */
const SKILLS_MS = 1_500

/** Connects a task's chat page with the hub, and gives its agent the skills of the conversation's shop. */
export function addHub(
  services: Pick<Services, 'conversations'>,
  parts: Pick<TaskParts, 'task' | 'tasks' | 'requests' | 'cleanUp' | 'conversation' | 'project' | 'shop'>,
  { skills, reviews }: { skills: ShopSkills; reviews: Pick<ReviewSweep, 'noteProjectTurn' | 'noteTenant'> },
): HubFeature {
  const { task, requests, cleanUp, conversation, project, shop } = parts
  cleanUp.push(() => skills.leaveCommon(task.id))

  requests.handle('hub.status', () => {
    const member = shop.member()
    const { state } = member?.hubStatus() ?? HUB_OFF
    // Nothing else retries once the server is back.
    if (state === 'off' || state === 'unreachable') void member?.connectHub()
    return member?.hubStatus() ?? HUB_OFF
  })
  requests.handle('hub.login', async (_event, email, password) => {
    const member = shop.member()
    if (!member) return refuse('렌필드에 먼저 로그인해 주세요.')
    try {
      await member.hub.login(String(email ?? ''), String(password ?? ''))
      return { ok: true }
    } catch (error) {
      return refuse(messageOf(error))
    }
  })
  handleVexlyRequests(services, parts)

  return {
    async skillsSettled() {
      if (project.folder()) return
      const tenantId = shop.current()?.tenantId ?? ''
      const member = shop.member()
      if (conversation.isInCommonWorkspace) skills.enterCommon(task.id, tenantId)
      if (!tenantId || !member || skills.isCurrent(tenantId)) return
      // The page may show another shop than the conversation's, whose skills nobody else asks for.
      void skills.sync(member.hub, tenantId)
      // Those of the last run are there already, and the user waits for the agent.
      const isFirst = conversation.isInCommonWorkspace || !skills.has(tenantId)
      const isComing = ['connecting', 'ready'].includes(member.hubStatus().state)
      if (isFirst && isComing) await withTimeout(skills.arrival(tenantId), SKILLS_MS, 'late').catch(() => {})
    },
    beginTurn() {
      if (project.folder()) reviews.noteProjectTurn(task.id)
      else reviews.noteTenant(task.id, shop.current()?.tenantId ?? '')
    },
  }
}
