import { withTimeout } from '../../base/with-timeout.js'
import type { SkillSync } from '../../hub/skill-sync.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import { handleVexlyRequests } from '../requests/vexly-requests.js'
import type { Services } from '../services.js'
import { type IdentityStep, memberOf } from '../shop/identity-watch.js'
import type { HubFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** A session for another shop waits no longer than this for that shop's skills. */
const SKILLS_MS = 1_500

/** Keeps a task's hub connection and skills in step with the member and the shop of its web app. */
export function addHub(
  services: Pick<Services, 'conversations'>,
  parts: Pick<TaskParts, 'task' | 'runtime' | 'tasks' | 'requests' | 'conversation' | 'project' | 'shop'>,
  skills: SkillSync,
): HubFeature {
  const { task, runtime, tasks, requests, project, shop } = parts
  const { hub } = shop
  const shownTenant = () => shop.shown()?.tenantId ?? ''
  let changing: Promise<unknown> = Promise.resolve()
  const warn = (error: unknown) => console.warn('[hub] 신원 따라가기 실패:', messageOf(error))

  async function connect() {
    await hub.connect()
    await skills.identityChanged(false)
  }

  /** All tasks share one workspace: it holds the skills of the active task's shop. */
  async function showSkills() {
    if (tasks.isActive(runtime) && shownTenant()) await skills.tenantChanged(shownTenant())
  }

  async function syncHubIdentity({ previous, key }: IdentityStep) {
    if (key !== null && previous === undefined) return connect()
    if (key !== null && memberOf(previous) === memberOf(key)) {
      if (hub.status().state === 'unreachable') return connect()
      if (hub.status().state !== 'password_needed') await hub.syncShop().catch(warn)
      return showSkills()
    }
    void skills.identityChanged(true)
    await hub.forgetIdentity()
    if (key !== null) await connect()
  }

  requests.handle('hub.status', () => {
    // Nothing else retries once the server is back.
    if (hub.status().state === 'unreachable') connect().catch(warn)
    return hub.status()
  })
  requests.handle('hub.login', async (_event, email, password) => {
    try {
      await hub.login(String(email ?? ''), String(password ?? ''))
    } catch (error) {
      return refuse(messageOf(error))
    }
    void skills.sync()
    for (const other of tasks.present()) other.features?.hub.loggedIn()
    return { ok: true }
  })
  handleVexlyRequests(services, parts)

  return {
    server: hub,
    shownTenant,
    follow(step) {
      if (step.previous === step.key) return
      const followed = syncHubIdentity(step).catch(warn)
      // At the task's start the skills of the last run are still there, and the user waits for the agent.
      if (step.previous !== undefined) changing = withTimeout(followed, SKILLS_MS, 'late').catch(() => {})
    },
    skillsSettled: () => changing,
    activate: () => void showSkills(),
    loggedIn() {
      if (hub.status().state === 'password_needed') hub.connect().catch(warn)
    },
    beginTurn() {
      if (project.folder()) skills.noteProjectTurn(task.id)
      else skills.noteTenant(task.id, shop.current()?.tenantId ?? '')
    },
  }
}
