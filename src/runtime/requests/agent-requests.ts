/*
 * Changes which agent serves the task. `selectVendor` checks the request first, then hands the
 * conversation over, stores the choice and starts or continues a session, so a refusal leaves the
 * task as it was. It is also returned, which lets other code switch vendors without a page
 * request. Connecting the shop goes through a login window and, on success, restarts this task's
 * session and reconnects every present task.
 */
import { messageOf } from '../../shared/message-of.js'
import { type Result, refuse } from '../../shared/result.js'
import { isVendorId, VENDORS, type VendorId } from '../../shared/sessions.js'
import type { TaskIpcScope } from '../../tasks/request-router.js'
import type { Services } from '../services.js'
import type { TaskSessions } from '../session/task-sessions.js'
import { openLoginWindow } from '../shop/login-window.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'
import type { TaskList } from '../task-interfaces.js'
import type { WebAppView } from '../views/web-app-view.js'
import { TURN_RUNNING } from './account-requests.js'

interface AgentRequestDependencies {
  sessions: TaskSessions
  conversation: TaskConversation
  shop: Pick<TaskShop, 'link' | 'forgetShown' | 'nextRequest'>
  tasks: Pick<TaskList, 'present'>
  webApp: Pick<WebAppView, 'page'>
  /** Stored with the conversation. */
  facts(): Parameters<TaskConversation['saveFacts']>[0]
  /** Replaces the session as soon as no turn runs. */
  restart(): void
}

/**
 * Handles the requests that replace the task's agent: another vendor, a new session, and connecting the shop's tools.
 */
export function handleAgentRequests(
  services: Pick<Services, 'shell' | 'window' | 'config' | 'onboarding'>,
  task: TaskContext,
  requests: TaskIpcScope,
  parts: AgentRequestDependencies,
) {
  const { sessions, conversation, shop, tasks, webApp, facts, restart } = parts
  const { state, notice } = task

  async function selectVendor(next: unknown): Promise<Result<{ vendor: VendorId }>> {
    if (!isVendorId(next)) return refuse('알 수 없는 에이전트예요.')
    // Read once on purpose: after `state.set` below, `vendor` still holds the previous agent, and
    // the later comparisons rely on that.
    const { vendor, turn } = state.get()
    if (turn.running && next !== vendor) return refuse(TURN_RUNNING)
    // Asked before any state changes, so a missing consent leaves the current agent in place.
    if (next === 'quorlix') {
      const consent = task.features().setup.requestQuorlixConsent()
      if (!consent.ok) return consent
    }
    const vendorLabel = VENDORS[next].label
    if (next !== vendor) {
      // Agents can't read each other's sessions.
      conversation.handOver()
      state.set({ vendor: next, vendorLabel })
      // `sessionId` must follow the spread, otherwise the previous agent's session id from
      // `facts()` would be stored for the new one.
      conversation.saveFacts({ ...facts(), sessionId: null })
    }
    // Onboarding stores its choice when it completes.
    if (!services.onboarding.isCompleted()) return { ok: true, vendor: next }
    // Storing the default is secondary: a failure is only logged, and the switch of this task goes
    // on.
    try {
      services.onboarding.setVendor(next)
      for (const runtime of tasks.present()) runtime.refreshSettings()
    } catch (error) {
      console.warn('[vendor] 선택을 저장하지 못했어요:', messageOf(error))
    }
    // Choosing the same agent again is a no-op once a session exists. Without one, that agent's
    // session is continued, while a different agent gets a fresh start.
    if (next === vendor && sessions.newest) return { ok: true, vendor }
    const started = next === vendor ? sessions.continueSession() : sessions.startSession()
    // The notice receives the pending promise, so it has to be shown before the await.
    notice(`${vendorLabel}(으)로 전환하는 중…`, started)
    await started
    return { ok: true, vendor: next }
  }
  requests.handle('agent.setVendor', (_event, next) => selectVendor(next))

  requests.handle('agent.restart', async () => {
    await sessions.continueSession()
    return { ok: true }
  })

  requests.handle('agent.connect', async () => {
    const { cookies } = webApp.page.session
    // The login window works with the cookies of the web app's session, taken from its page.
    const answer = await shop.link.connect((url, closed) => openLoginWindow(services, { url, cookies }, closed))
    if (!answer.ok) {
      // The session stays as it is, and the shop is polled again.
      sessions.reconnectShop()
      return answer
    }
    // Comes before `restart()`, after the link has succeeded; the failure branch above never gets
    // here.
    shop.forgetShown()
    notice(answer.notice, shop.nextRequest())
    restart()
    // Disconnecting has reached all tasks, too.
    for (const runtime of tasks.present()) runtime.reconnectWrenfield()
    return { ok: true }
  })

  return { selectVendor }
}
