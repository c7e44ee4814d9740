import { homedir } from 'node:os'
import type { SecretStorage } from '../base/encrypted-record.js'
import { singleFlight } from '../base/single-flight.js'
import { withTimeout } from '../base/with-timeout.js'
import { makeOpencodeConfig } from '../drivers/opencode/opencode-config.js'
import { choosePlan, planSource } from '../drivers/opencode/opencode-plans.js'
import { buildCliEnv, type Environment } from '../sessions/child-environment.js'
import type {
  AccountsState,
  AccountUsage,
  AccountVendor,
  OpencodeState,
  OpenRouterAccountsState,
} from '../shared/accounts.js'
import { messageOf } from '../shared/message-of.js'
import { type Result, refuse } from '../shared/result.js'
import type { VendorId } from '../shared/sessions.js'
import { NO_SUCH_ACCOUNT } from './account-list.js'
import { DEFAULT_ACCOUNT, makeAgentAccounts } from './agent-accounts.js'
import { makeClaudeApiKey } from './claude-api-key.js'
import { createCodexProfiles, syncCodexProfile } from './codex/codex-profiles.js'
import type { CodexTask } from './codex/codex-quiesce.js'
import { createCodexUsageReader } from './codex/codex-usage.js'
import { makeOpenRouterAccounts } from './openrouter-accounts.js'
import { DEFAULT_OPENROUTER_MODEL, fetchAllModels, type ModelCache, VERIFIED_MODELS } from './openrouter-models.js'
import { REQUEST_TIMEOUT_MS, USAGE_DEFERRED } from './usage-record.js'
import { createUsageRefresh } from './usage-refresh.js'
import { claudeUsageOf, readClaudeCredential, readClaudeUsage, readOpenCodeUsage } from './vendor-usage.js'

export const UNKNOWN_REQUEST = '알 수 없는 요청이에요.'

/** The part of an open task that the accounts use. */
export interface AccountTask extends CodexTask {
  setAccountUsage(usage: AccountUsage): void
  /** Asks the task's Claude session for the figures of the plan's usage; null when it has none. */
  claudeUsage(): Promise<unknown>
  /** Shows the new state, and replaces a session of that vendor as soon as no turn is running. */
  credentialsChanged(vendor: AccountVendor): void
}

export interface AccountChange {
  action: 'add' | 'activate' | 'remove'
  vendor: unknown
  id?: unknown
  label?: unknown
}

type Providers = readonly { provider: string }[]

/** All effects outside the app's own data folder. */
export interface AccountEffects {
  environment?: NodeJS.ProcessEnv
  homeDir?: string
  fetchImpl?: typeof fetch
  syncProfile?: typeof syncCodexProfile
  readCredential?: typeof readClaudeCredential
  codexUsage?: ReturnType<typeof createCodexUsageReader>
  /** Asks OpenCode for the providers of its terminal login; null when it doesn't report them. */
  readOpencodeProviders?(tool: { env: Environment; binPath: string | null }): Promise<Providers | null>
}

/** Manages the agent accounts and keys: which one each agent uses, its usage, and the state for pages. */
export function createAccounts(
  app: { userDataDir: string; appVersion: string; secretStorage?: SecretStorage; tasks(): AccountTask[] },
  {
    environment = process.env,
    homeDir = homedir(),
    fetchImpl = fetch,
    syncProfile = syncCodexProfile,
    readCredential = readClaudeCredential,
    codexUsage = createCodexUsageReader(app.appVersion, { environment }),
    readOpencodeProviders,
  }: AccountEffects = {},
) {
  const { userDataDir, secretStorage, tasks } = app
  const agentAccounts = makeAgentAccounts(userDataDir)
  const opencode = makeOpencodeConfig(userDataDir, secretStorage)
  const openrouter = makeOpenRouterAccounts(userDataDir, secretStorage)
  const claudeApiKey = makeClaudeApiKey(userDataDir, secretStorage)
  const codex = createCodexProfiles(agentAccounts, { environment, homeDir, syncProfile })
  codex.applyActiveProfile()

  /**
   * Set and cleared by logins and logouts. `codexAuthBusy` is the home of the Codex profile that one of them is
   * changing.
   */
  const auth: { isLoginRunning: boolean; codexAuthBusy: string | null } = { isLoginRunning: false, codexAuthBusy: null }
  /** The providers of OpenCode's own terminal login; null while unknown. */
  let opencodeProviders: Providers | null = null
  const openRouterModelCache: ModelCache = { at: 0, list: null }
  /** One server that replaces those of all vendors, as in the sample. */
  const origin = environment.WRENFIELD_VENDOR_API_URL || undefined

  /** Claude's service may refuse the app, but not Claude Code. */
  async function usageOfClaudeSession() {
    for (const task of tasks()) {
      const figures = await withTimeout(task.claudeUsage(), REQUEST_TIMEOUT_MS, 'no answer').catch(() => null)
      if (figures) return claudeUsageOf(figures)
    }
    return null
  }

  const usage = createUsageRefresh(
    {
      claude: {
        ids: () => [DEFAULT_ACCOUNT],
        async read() {
          // The login from the keychain is sent to Anthropic only.
          const credential = await readCredential({ home: homeDir, ...(origin && { useKeychain: false }) })
          const record = await readClaudeUsage({ credential, appVersion: app.appVersion, origin, fetchImpl })
          return record.status === 'ok' ? record : ((await usageOfClaudeSession()) ?? record)
        },
      },
      opencode: {
        ids: () => opencode.get().accounts.map(({ id }) => id),
        read(id) {
          const key = opencode.get().accounts.find((account) => account.id === id)?.key ?? ''
          return readOpenCodeUsage({ key, origin, fetchImpl })
        },
      },
      codex: {
        ids: () => agentAccounts.state().codex.accounts.map(({ id }) => id),
        async read(id) {
          const codexHome = codex.home(id)
          const links = tasks().flatMap((task) => task.codexConnection(id) ?? [])
          const rpc = links.find((link) => link.rpc)?.rpc
          // No second app server during a login, or while a session is starting.
          if (auth.codexAuthBusy === codexHome || (links.length && !rpc)) return USAGE_DEFERRED
          return codexUsage.readCodexUsage({ codexHome, rpc })
        },
      },
    },
    (next) => {
      for (const task of tasks()) task.setAccountUsage(next)
    },
  )

  /**
   * Returns what is added to the environment of a vendor's programs. Throws for Codex while its account list is damaged.
   */
  function agentEnv(vendor: VendorId): Record<string, string> {
    if (vendor === 'claude') return claudeApiKey.env()
    if (vendor === 'codex') return { WRENFIELD_CODEX_HOME: codex.home() }
    if (vendor !== 'opencode') return {}
    const key = openrouter.error() ? null : openrouter.activeKey()
    return { ...opencode.env(), ...(key && { OPENROUTER_API_KEY: key }) }
  }

  /** Returns the whole environment of a check or a login, with the same account and keys as a session. */
  const vendorEnv = (vendor: VendorId) => buildCliEnv(vendor, agentEnv(vendor), environment, homeDir)

  /** Reads the providers of the terminal login, if the plan depends on them and they are unknown. */
  const detectOpencodeProviders = singleFlight(async () => {
    const { planSource: source, binPath } = opencodeState()
    if (source !== 'login' || opencodeProviders) return
    opencodeProviders = (await readOpencodeProviders?.({ env: vendorEnv('opencode'), binPath })) ?? opencodeProviders
  })

  function opencodeState(): OpencodeState {
    const stored = opencode.state()
    const hasAccount = stored.activeId !== null
    return {
      ...stored,
      plan: choosePlan(environment.OPENCODE_PLAN, hasAccount ? null : opencodeProviders),
      planSource: planSource(environment.OPENCODE_PLAN, { hasAccount }),
    }
  }

  const openRouterState = (): OpenRouterAccountsState => ({
    ...openrouter.state().openrouter,
    verified: VERIFIED_MODELS,
    defaultModel: DEFAULT_OPENROUTER_MODEL,
  })

  function credentialsChanged(vendor: AccountVendor) {
    for (const task of tasks()) task.credentialsChanged(vendor)
  }

  function applyChange({ action, vendor, id, label }: AccountChange) {
    if (vendor === 'opencode' && action === 'activate') {
      const account = opencode.get().accounts.find((one) => one.id === id)
      if (!account) throw new Error(NO_SUCH_ACCOUNT)
      opencode.activateAccount(account.id)
      credentialsChanged('opencode')
      return { opencode: opencodeState() }
    }
    if (action === 'add') agentAccounts.add(vendor, label)
    else agentAccounts[action](vendor, id)
    codex.applyActiveProfile()
    credentialsChanged('codex')
    return { agentAccounts: agentAccounts.state() }
  }

  return {
    codex,
    opencode,
    openrouter,
    claudeApiKey,
    auth,
    usage,
    /** Returns the open tasks, for callers that pause a Codex profile. */
    tasks,
    isCodexUsageInFlight: codexUsage.isCodexUsageInFlight,
    agentEnv,
    vendorEnv,
    /** The environment variable that overrides OpenCode's plan. */
    forcedPlan: () => environment.OPENCODE_PLAN,
    detectOpencodeProviders,
    hasOpencodeLogin: () => Boolean(opencodeProviders?.length),
    /** Stores a check's result for OpenCode's terminal login, which determines the plan while no key is registered. */
    rememberOpencodeProviders(providers: Providers | null | undefined) {
      opencodeProviders = providers ?? null
    },
    openRouterModels: () => fetchAllModels({ cache: openRouterModelCache, origin, fetchImpl }),

    state: (): AccountsState => ({
      agentAccounts: agentAccounts.state(),
      opencode: opencodeState(),
      openrouter: openRouterState(),
      claudeApiKey: claudeApiKey.state(),
      accountUsage: usage.get(),
    }),
    /** Notifies every open task. */
    credentialsChanged,
    changeAccount(change: AccountChange): Result<ReturnType<typeof applyChange>> {
      if (auth.isLoginRunning || auth.codexAuthBusy) return refuse('진행 중인 로그인을 먼저 완료하거나 취소해 주세요.')
      try {
        return { ok: true, ...applyChange(change) }
      } catch (error) {
        return refuse(messageOf(error))
      }
    },
  }
}

export type Accounts = ReturnType<typeof createAccounts>
