/*
 * Ties a task's sessions to the accounts they run on. Before a start it supplies the environment
 * and account ids, and it stops a start by throwing `RefusedStart`. After a start it publishes
 * account and usage details through the task's state, which the chat and menus draw from. When
 * credentials change, it updates that state first and then asks for a restart if the task uses
 * that vendor. Codex needs extra care, because its login and its running process are tied to one
 * account at a time.
 */
import type { Accounts } from '../../accounts/accounts.js'
import { DEFAULT_ACCOUNT } from '../../accounts/agent-accounts.js'
import { publicClaudeAccount } from '../../accounts/claude-account.js'
import { waitForChildExit } from '../../base/wait-for-child-exit.js'
import { withTimeout } from '../../base/with-timeout.js'
import { ClaudeSdkSession } from '../../drivers/claude/claude-sdk-session.js'
import { CodexAppServerSession } from '../../drivers/codex/codex-app-server-session.js'
import { hasPlanModels, planPrefix } from '../../drivers/opencode/opencode-plans.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { resetSecondsFromUsage } from '../../sessions/rate-limit-retry.js'
import { pickModelOption } from '../../sessions/session-options.js'
import type { AccountVendor } from '../../shared/accounts.js'
import { UNUSABLE_STATUSES } from '../../shared/app-state.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import type { VendorId } from '../../shared/sessions.js'
import { handleAccountRequests, TURN_RUNNING } from '../requests/account-requests.js'
import type { Services } from '../services.js'
import { RefusedStart } from '../session/refused-start.js'
import type { AccountsFeature, StartRefusal } from './task-features.js'
import type { TaskParts } from './task-parts.js'

const QUIESCE_MS = 7_000

/** Runs a task's sessions on the active account, and moves the task to another one between two turns. */
export function addAccounts(
  services: Pick<Services, 'onboarding'>,
  parts: Pick<TaskParts, 'task' | 'chat' | 'requests' | 'options' | 'sessions' | 'requestRestart' | 'selectVendor'>,
  accounts: Accounts,
): AccountsFeature {
  const { task, options, sessions } = parts
  const { state, turnNotice } = task
  const { codex, opencode, usage } = accounts

  handleAccountRequests(services, parts, accounts)

  const rpcOf = (session: AgentSessionBase | null) => (session instanceof CodexAppServerSession ? session.rpc : null)
  // Looks at the newest session only; an older one still closing on the same account is not found.
  const sessionOn = (id: string) => (sessions.newest?.opts.accountProfileId === id ? sessions.newest : null)

  // Has three outcomes: an object with `rpc` for a session that can be asked, `{ rpc: null }`
  // while one is still starting, and null when this task doesn't use the account. Callers must
  // tell the last two apart, since a starting session also holds the account.
  function codexConnection(id: string) {
    const session = sessionOn(id)
    if (session && !session.disposed) return { rpc: session.sessionId ? rpcOf(session) : null }
    const { vendor, agent } = state.get()
    return vendor === 'codex' && agent.status === 'starting' && codex.activeId() === id ? { rpc: null } : null
  }

  // Null lets the start go ahead. An empty object is still a refusal, only one without a status or
  // error to show.
  function startRefusal(vendor: VendorId): StartRefusal | null {
    if (vendor !== 'codex') return null
    const error = codex.error()
    if (error) return { status: 'failed', error }
    // The end of the login triggers the next start.
    return accounts.auth.codexAuthBusy === codex.home() ? {} : null
  }

  async function prepareCodex() {
    // Both values are read together before the wait below, so a switch during the sync can't pair
    // one account's environment with another's id.
    const values = { env: accounts.agentEnv('codex'), accountProfileId: codex.activeId() }
    codex.linkCodexAuth()
    await codex.syncCodexMcp().catch((error) => {
      throw new RefusedStart({ status: 'failed', error: messageOf(error) })
    })
    // Checked after the wait, as a login may have begun or an error appeared in the meantime.
    const refusal = startRefusal('codex')
    if (refusal) throw new RefusedStart(refusal)
    return values
  }

  /** Shows in the chat, the menus and the tray that a change waits for the running turn. */
  function showPendingChange(vendor: AccountVendor) {
    if (vendor === 'claude') return turnNotice('현재 작업이 끝난 뒤 바뀐 Claude 실행 방식(구독·API 키)이 적용돼요.')
    // `activeId` is the account the running session was started with, `selectedId` the one chosen
    // for the next. They differ while the change is pending.
    const ids = { activeId: sessions.current?.opts.accountProfileId ?? null, selectedId: codex.activeId() ?? undefined }
    // For OpenCode the spread adds nothing, so only the vendor is stored.
    state.set({ accountChangePending: { vendor, ...(vendor === 'codex' && ids) } })
    turnNotice('현재 작업이 끝난 뒤 선택한 계정이 적용돼요.')
  }

  return {
    startRefusal,

    async prepareSession(vendor) {
      if (vendor === 'codex') return prepareCodex()
      if (vendor !== 'opencode') return { env: accounts.agentEnv(vendor) }
      // With a Zen model selected the result will be needed, so the detection runs in parallel with the start.
      if (services.onboarding.prefs(vendor).model?.startsWith(planPrefix('zen')))
        void accounts.detectOpencodeProviders()
      // The detection above isn't awaited, so this snapshot may predate its result. Path and
      // account id come from the same snapshot and therefore match.
      const current = accounts.state().opencode
      state.set({ opencode: current })
      return { env: accounts.agentEnv(vendor), binPath: current.binPath, opencodeAccountId: current.activeId }
    },

    async settlePlan({ configOptions }) {
      // Only a Go login offers these models, and then the plan is Go, whatever else the tool lists.
      const models = pickModelOption(configOptions)?.options ?? []
      if (models.some(({ value }) => value.startsWith(planPrefix('go')))) return
      await accounts.detectOpencodeProviders()
      state.set({ opencode: accounts.state().opencode })
    },

    checkSession({ opts, configOptions }) {
      const { plan } = accounts.state().opencode
      const offersModels = Boolean(pickModelOption(configOptions)?.options.length)
      // An empty model list proves nothing about the plan, so it passes. Only a session that lists
      // models, none of them from the plan, is refused.
      if (!opts.opencodeAccountId || !offersModels || hasPlanModels(configOptions, planPrefix(plan))) return
      const forced = accounts.forcedPlan()
      const sentences = [
        `이 OpenCode CLI에서 ${plan === 'zen' ? 'Zen' : 'Go'} 모델을 찾지 못했어요.`,
        forced && `OPENCODE_PLAN=${forced} 환경변수도 확인해 주세요.`,
        '설정 → OpenCode에서 키와 모델을 다시 확인해 주세요.',
      ]
      throw new RefusedStart({ status: 'login_required', error: sentences.filter(Boolean).join(' ') })
    },

    sessionStarted({ opts }, init) {
      // An explicit `undefined` clears the account in the merged `agent` record; leaving the field
      // out would keep the previous vendor's account on show.
      state.set({ agent: { account: (opts.vendor === 'claude' && publicClaudeAccount(init.account)) || undefined } })
      // The refresh was postponed during the start.
      if (opts.vendor === 'codex') void usage.refreshAccountUsage('codex')
      // The usage may be known to a session only.
      if (opts.vendor === 'claude') void usage.refreshAccountUsage('claude')
    },
    sessionFailed(vendor) {
      if (vendor === 'codex') void usage.refreshAccountUsage('codex')
    },

    changeApplied: () => state.set({ accountChangePending: null }),

    // An empty status removes the mark. The comparison is by reference, so the state is published
    // only when the store returns a different object.
    recordKeyStatus({ opts: { opencodeAccountId: id } }, status) {
      if (!id) return
      const before = opencode.get()
      const after = status ? opencode.markAccountStatus(id, status) : opencode.clearAccountStatus(id)
      if (after !== before) state.set({ opencode: accounts.state().opencode })
    },

    usageResetAt({ opts }) {
      const { vendor } = state.get()
      // A session without either id falls back to the default entry, for example
      // `usage.get().claude[DEFAULT_ACCOUNT]`.
      const id = opts.accountProfileId ?? opts.opencodeAccountId ?? DEFAULT_ACCOUNT
      return vendor === 'quorlix' ? null : resetSecondsFromUsage(usage.get()[vendor][id])
    },

    async claudeUsage() {
      const { current } = sessions
      return current instanceof ClaudeSdkSession ? current.readUsage() : null
    },
    claudeLimitsKnown() {
      if (usage.get().claude[DEFAULT_ACCOUNT]?.status !== 'ok') void usage.refreshAccountUsage('claude')
    },
    setAccountUsage: (accountUsage) => state.set({ accountUsage }),

    credentialsChanged(vendor) {
      state.set(accounts.state())
      // Another account may offer other models.
      if (vendor !== 'claude') options.forgetOptions(vendor)
      // Another vendor's change, or one made before onboarding is complete, updates the state but
      // starts nothing. Otherwise the restart is requested even during a turn, with the notice as
      // an addition.
      const { vendor: current, onboardingCompleted, turn } = state.get()
      if (vendor !== current || !onboardingCompleted) return
      if (turn.running) showPendingChange(vendor)
      parts.requestRestart()
    },

    // Restarts only a task whose agent is in an unusable status, so a working session isn't
    // interrupted.
    agentWorks(vendor) {
      const { vendor: current, agent } = state.get()
      if (vendor !== current || !UNUSABLE_STATUSES.includes(agent.status)) return
      parts.requestRestart()
    },

    codexConnection,
    codexTurnRunning: (id) => state.get().turn.running && sessionOn(id) !== null,
    async quiesceCodex(id) {
      if (!codexConnection(id)) return
      // The child is looked up and watched before the session is invalidated, so that a quick exit
      // isn't missed. Both waits get 7,000 ms and run side by side, which keeps the limit near 7
      // seconds instead of 14.
      const exited = waitForChildExit(rpcOf(sessionOn(id))?.child, QUIESCE_MS)
      sessions.invalidateCurrentSession()
      await Promise.all([exited, withTimeout(sessions.settled(), QUIESCE_MS, '세션 종료 시간 초과')])
    },

    pendingChange: () => state.get().accountChangePending,
    async activateTrayAccount(vendor, id) {
      const { vendor: current, turn } = state.get()
      // Switching vendor during a turn is refused before any account changes. Another account of
      // the same vendor is accepted, and `credentialsChanged` deals with the running turn.
      if (vendor !== current && turn.running) return refuse(TURN_RUNNING)
      const changed = accounts.changeAccount({ action: 'activate', vendor, id })
      return changed.ok && vendor !== current ? parts.selectVendor(vendor) : changed
    },
  }
}
