/*
 * Serves the settings for agent accounts and API keys. Plain account changes go straight to
 * `accounts.changeAccount`. The key handlers instead write to their own store, then announce the
 * change with `credentialsChanged`, and finally answer with the state read back from the store.
 * They run inside `saving`, so an exception ends in a refusal and the steps after the failed write
 * are skipped.
 */
import { type Accounts, UNKNOWN_REQUEST } from '../../accounts/accounts.js'
import { VERIFIED_MODELS } from '../../accounts/openrouter-models.js'
import { dropOffPlanPreference, keyFormatWarning, planPrefix } from '../../drivers/opencode/opencode-plans.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { refuse } from '../../shared/result.js'
import type { TaskParts } from '../features/task-parts.js'
import type { Services } from '../services.js'

/**
 * Shared with the vendor switch in the agent requests, so both refuse a running turn in the same
 * words.
 */
export const TURN_RUNNING = '현재 작업이 끝난 뒤 다른 에이전트로 전환해 주세요.'
const NOT_SAVED = '설정을 저장하지 못했어요: '

/** Converts a store's exception to a refusal. */
function saving<Answer>(prefix: string, save: () => Answer) {
  // Catches synchronous exceptions only: a promise returned by `save` would leave with its
  // rejection unhandled here. The callbacks below are therefore not async.
  try {
    return save()
  } catch (error) {
    return refuse(prefix + messageOf(error))
  }
}

/** Handles the requests that add, switch and remove accounts and keys. No answer holds a key. */
export function handleAccountRequests(
  { onboarding }: Pick<Services, 'onboarding'>,
  { task, chat, requests }: Pick<TaskParts, 'task' | 'chat' | 'requests'>,
  accounts: Accounts,
) {
  const { opencode, openrouter, claudeApiKey, usage } = accounts

  requests.handle('agent.accountActivate', ({ sender }, vendor, id) => {
    // Only this task's own chat page is held back, and only for a different vendor. A request from
    // another page passes even while a turn runs.
    const state = task.state.get()
    // The chat page switches to that vendor next, which would interrupt the answer.
    if (sender === chat.page && state.turn.running && vendor !== state.vendor) return refuse(TURN_RUNNING)
    return accounts.changeAccount({ action: 'activate', vendor, id })
  })
  requests.handle('setup.accountAdd', (_event, vendor, label) =>
    accounts.changeAccount({ action: 'add', vendor, label }),
  )
  requests.handle('setup.accountRemove', (_event, vendor, id) =>
    accounts.changeAccount({ action: 'remove', vendor, id }),
  )
  requests.handle('setup.refreshAccountUsage', (_event, vendor) => usage.refreshAccountUsage(vendor))

  requests.handle('setup.claudeKeySave', (_event, payload) =>
    saving('', () => {
      const { action, key, enabled } = fieldsOf(payload)
      // Every action other than 'remove' is taken as a save, whereas the two handlers below refuse
      // actions they don't know.
      if (action === 'remove') claudeApiKey.remove()
      else claudeApiKey.save({ key, enabled })
      // Reached only when the store has accepted the change, since an exception above jumps to the
      // refusal.
      accounts.credentialsChanged('claude')
      return { ok: true as const, claudeApiKey: claudeApiKey.state() }
    }),
  )

  requests.handle('setup.opencodeSave', (_event, payload) =>
    saving(NOT_SAVED, () => {
      const { action, id, label, key } = fieldsOf(payload)
      if (action === 'add') {
        // A falsy result means that nothing was added, so this returns before anyone is told of
        // changed credentials.
        if (!opencode.addAccount({ label, key })) return refuse('API 키를 입력해 주세요.')
      } else if (action === 'activate' && typeof id === 'string') opencode.activateAccount(id)
      else if (action === 'remove' && typeof id === 'string') opencode.removeAccount(id)
      else return refuse(UNKNOWN_REQUEST)

      accounts.credentialsChanged('opencode')
      // Not awaited: the answer doesn't wait for the usage figures.
      void usage.refreshAccountUsage('opencode')
      const state = accounts.state().opencode
      const saved = onboarding.prefs('opencode')
      // The new account may be on another plan. If the saved preference loses its model once
      // off-plan choices are dropped, the stored model is cleared; with no saved model nothing
      // happens.
      if (saved.model && !dropOffPlanPreference(saved, planPrefix(state.plan)).model) {
        onboarding.setOption('opencode', 'model', null)
      }
      // Only a warning: the key is stored by now and stays so.
      const warning = action === 'add' ? keyFormatWarning(key) : null
      return { ok: true as const, opencode: state, ...(warning && { warning }) }
    }),
  )

  requests.handle('setup.openrouterSave', (_event, payload) =>
    saving(NOT_SAVED, () => {
      const { action, id, label, key } = fieldsOf(payload)
      // Adding passes label and key on as they came; the other two actions need a string id and
      // double as the store's method names.
      if (action === 'add') openrouter.saveOpenRouterAccount(label, key)
      else if ((action === 'activate' || action === 'remove') && typeof id === 'string') openrouter[action](id)
      else return refuse(UNKNOWN_REQUEST)
      // OpenRouter's models run in the OpenCode session.
      accounts.credentialsChanged('opencode')
      return { ok: true as const, openrouter: accounts.state().openrouter }
    }),
  )

  requests.handle('setup.openrouterModels', async () => {
    try {
      return { ok: true, verified: VERIFIED_MODELS, models: await accounts.openRouterModels() }
    } catch (error) {
      // The fixed text appears only when the error has an empty message.
      return refuse(messageOf(error) || '모델 목록을 불러오지 못했어요.')
    }
  })
}
