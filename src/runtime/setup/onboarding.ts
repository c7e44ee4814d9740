/*
 * Connects the onboarding store, which all tasks share, with each task's own state and session. A
 * request writes to the store first; then every present task compares its state with the store and
 * starts or closes its session where they differ. A failed write is refused before any task is
 * notified. Completing and resetting do further work for the requesting task, whose window and
 * chat are involved.
 */
import { supported, UNSUPPORTED_COMPUTER } from '../../drivers/quorlix/quorlix-engine.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { refuse } from '../../shared/result.js'
import { isVendorId, VENDORS } from '../../shared/sessions.js'
import type { ConsentAnswer } from '../features/task-features.js'
import type { TaskParts } from '../features/task-parts.js'
import type { Services } from '../services.js'
import type { SetupWindow } from './setup-window.js'

/** Handles finishing and restarting onboarding, and the consent to the free engine. */
export function createOnboarding(
  { onboarding }: Pick<Services, 'onboarding'>,
  parts: Pick<TaskParts, 'task' | 'runtime' | 'tasks' | 'taskWindow' | 'requests' | 'sessions' | 'conversation'>,
  window: SetupWindow,
  { isSupported = supported } = {},
) {
  const { task, runtime, tasks, taskWindow, requests, sessions, conversation } = parts
  const { state } = task

  function requestQuorlixConsent(): ConsentAnswer {
    if (!isSupported()) return refuse(UNSUPPORTED_COMPUTER)
    if (onboarding.hasQuorlixConsent()) return { ok: true }
    // Set before the window opens, and cleared when the consent changes or the window closes.
    state.set({ quorlix: { requestConsent: true } })
    window.open('settings')
    return { ...refuse('설정 화면에서 데이터 활용 안내를 확인해 주세요.'), consentRequired: true }
  }

  function startSession() {
    // Unlike `continueSession`, this registers no session to resume, so the conversation is handed
    // over before the start.
    conversation.handOver()
    return sessions.startSession()
  }

  /** All tasks share the store, so all are notified of a change. */
  function followOnboarding() {
    const { vendor, agent, quorlix, onboardingCompleted } = state.get()
    const consented = onboarding.hasQuorlixConsent()
    // Acts only on a difference, so a repeated notification starts nothing twice.
    if (consented !== quorlix.consented) {
      state.set({ quorlix: { consented, requestConsent: false } })
      if (vendor === 'quorlix' && !consented) {
        sessions.invalidateCurrentSession()
        // Has to follow the invalidation, which sets the status to `refreshing` and would
        // overwrite this one.
        state.set({ agent: { status: 'consent_required', error: '데이터 사용 동의를 철회했어요.' } })
      } else if (agent.status === 'consent_required') void startSession()
    }
    // Follows only the step from incomplete to complete; a reset isn't picked up here.
    if (!onboardingCompleted && onboarding.isCompleted()) {
      state.set({ onboardingCompleted: true })
      void startSession()
    }
  }
  const notifyTasks = () => {
    for (const runtime of tasks.present()) {
      runtime.refreshSettings()
      runtime.features?.setup.followOnboarding()
    }
  }

  requests.handle('setup.quorlixConsent', (_event, accepted) => {
    // Only acceptance needs a supported computer; consent can be withdrawn on any.
    if (accepted === true && !isSupported()) return refuse('Apple Silicon Mac에서 사용할 수 있어요.')
    try {
      onboarding.setQuorlixConsent(accepted)
    } catch (error) {
      return refuseUnsaved(error)
    }
    // Comes after the write, because each task reads the new value from the store.
    notifyTasks()
    return { ok: true }
  })

  requests.handle('setup.complete', async (_event, payload) => {
    const { vendor: named, prompt } = fieldsOf(payload)
    const vendor = isVendorId(named) ? named : state.get().vendor
    if (vendor === 'quorlix') {
      const consent = requestQuorlixConsent()
      // Returns before anything is stored, so onboarding stays incomplete until the user has
      // consented and completes it again.
      if (!consent.ok) return consent
    }
    try {
      onboarding.complete({ vendor })
    } catch (error) {
      return refuseUnsaved(error)
    }
    // Set before the tasks are notified: this task then finds itself completed already and doesn't
    // start a session there in addition to the one below.
    state.set({ onboardingCompleted: true, vendor, vendorLabel: VENDORS[vendor].label })
    notifyTasks()
    window.close()
    if (!taskWindow.isDrawerOpen()) taskWindow.setDrawer(true)
    // A task in the background doesn't take the focus.
    if (tasks.isActive(runtime)) runtime.focusChat()
    if (typeof prompt === 'string' && prompt) task.sendToChat('agent.onPrefill', prompt)
    await startSession()
    return { ok: true }
  })

  requests.handle('setup.resetOnboarding', () => {
    try {
      onboarding.reset()
    } catch (error) {
      return refuseUnsaved(error)
    }
    notifyTasks()
    sessions.invalidateCurrentSession()
    // Replaces the `refreshing` status that the invalidation has just set, so the order matters.
    // The completed flag is cleared here for this task, as `followOnboarding` doesn't do it.
    state.set({ onboardingCompleted: false, agent: { status: 'idle', mcpConnected: false, error: null } })
    task.activity.ready()
    window.restartOnboarding()
    return { ok: true }
  })

  return {
    requestQuorlixConsent,
    followOnboarding,
    windowClosed() {
      // Closing the window without an answer withdraws the open request for consent.
      if (state.get().quorlix.requestConsent) state.set({ quorlix: { requestConsent: false } })
    },
  }
}

function refuseUnsaved(error: unknown) {
  console.warn('[setup] 설정 저장 실패:', messageOf(error))
  return refuse('설정을 저장하지 못했어요. 다시 시도해 주세요.')
}
