/*
 * Answers the setup requests that probe an agent: diagnosis, trial handshake, model list, install
 * command and self-heal prompt. The first three reject an unknown vendor before they touch
 * accounts or start anything. The handshake and the model list go through the same wrapper per
 * vendor, and the options a run reports are captured for the task. Error texts that a run returns
 * are scrubbed of the keys in its environment before they reach the page.
 */
import { existsSync } from 'node:fs'
import type { Accounts } from '../../accounts/accounts.js'
import { singleFlight } from '../../base/single-flight.js'
import { assertQuorlixAccess, enginePath, supported } from '../../drivers/quorlix/quorlix-engine.js'
import { keysIn, scrubSecrets } from '../../sessions/mask-secrets.js'
import { searchPathComplete } from '../../sessions/search-path.js'
import { UNKNOWN_VENDOR } from '../../setup/agent-logins.js'
import { checkAgent } from '../../setup/check-agent.js'
import { describeDiagnosis, installCommand } from '../../setup/diagnosis-copy.js'
import { testHandshake } from '../../setup/handshake.js'
import { buildSelfHealPrompt } from '../../setup/self-heal-prompt.js'
import type { AgentDiagnosis, DiagnosisCode, HandshakeResult, LoginStatus } from '../../shared/diagnosis.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { refuse } from '../../shared/result.js'
import { isVendorId, VENDORS, type VendorId } from '../../shared/sessions.js'
import type { TaskParts } from '../features/task-parts.js'
import type { Services } from '../services.js'

/**
 * Accepts an unchecked vendor, because refusals for unknown vendors pass through here, too; those
 * get the generic label. The outcome keeps its fields and gains `copy`, which is derived from the
 * code and not from the error text. A success without a code, such as `{ ok: true, ms: 0 }`,
 * passes undefined as the code.
 */
function withCopy<Outcome extends { code?: DiagnosisCode }>(vendor: unknown, outcome: Outcome) {
  const label = isVendorId(vendor) ? VENDORS[vendor].label : '에이전트'
  return { ...outcome, copy: describeDiagnosis(outcome.code, label, vendor) }
}

/** Handles the requests that check whether an agent can be used. They run on the same account and keys as a session. */
export function handleAgentChecks(
  { onboarding, createSession }: Pick<Services, 'onboarding' | 'createSession'>,
  { task, tasks, requests, options, sessions }: Pick<TaskParts, 'task' | 'tasks' | 'requests' | 'options' | 'sessions'>,
  accounts: Accounts,
) {
  const { state } = task
  // Holds one wrapped function per vendor, not a result, so a finished handshake is never answered
  // from here.
  const handshakeFlight = new Map<VendorId, () => Promise<HandshakeResult>>()
  const storeError = (vendor: VendorId) => (vendor === 'codex' ? accounts.codex.error() : null)
  const binPathOf = (vendor: VendorId) => (vendor === 'opencode' ? accounts.opencode.state().binPath : null)

  /** A tool's error message may contain its key. */
  function withoutKeys<Outcome extends { error?: string | null }>(outcome: Outcome, env: Record<string, string>) {
    // `env` must be the environment the run was given, since the keys to remove are read from it.
    // An outcome with a null or empty error is returned as it is.
    return outcome.error ? { ...outcome, error: scrubSecrets(outcome.error, keysIn(env)) } : outcome
  }

  /** Another plan has other models, so the sessions on the old one are replaced. */
  function followProviders(providers: LoginStatus['providers']) {
    // Has to be read before the providers are remembered: afterwards the old plan could no longer
    // be compared with the new one.
    const before = accounts.state().opencode.plan
    accounts.rememberOpencodeProviders(providers)
    const { opencode } = accounts.state()
    // With the same plan, only the task's view of the account is refreshed and the sessions go on.
    if (opencode.plan === before) state.set({ opencode })
    else accounts.credentialsChanged('opencode')
  }

  // Looks only at the computer and the engine's file, without starting a process. Consent is
  // reported beside the code and doesn't change it: an installed engine without consent gives `ok`
  // with `consented: false`.
  function checkFreeEngine(): AgentDiagnosis {
    const ok = supported() && existsSync(enginePath())
    const error = ok ? null : 'Apple Silicon Mac용 내장 엔진이 필요해요.'
    return { code: ok ? 'ok' : 'unavailable', binary: { ok }, consented: onboarding.hasQuorlixConsent(), error }
  }

  requests.handle('setup.checkAgent', async (_event, vendor) => {
    if (!isVendorId(vendor)) return withCopy(vendor, { code: 'unknown', error: UNKNOWN_VENDOR })
    // The free engine has no account or key to look up, so it leaves before those steps, and its
    // answer carries no `copy`.
    if (vendor === 'quorlix') return checkFreeEngine()
    const error = storeError(vendor)
    if (error) return withCopy(vendor, { code: 'unknown', error })
    if (vendor === 'codex') accounts.codex.linkCodexAuth()
    const { accounts: keys, activeId } = accounts.opencode.get()
    // Undefined when no stored account has the active id; the check then gets neither key nor
    // label.
    const account = vendor === 'opencode' ? keys.find(({ id }) => id === activeId) : undefined
    // Must finish before the environment is built and the check starts, as both follow from here
    // in order.
    await searchPathComplete()
    const env = accounts.vendorEnv(vendor)
    const diagnosis = await checkAgent(vendor, {
      env,
      binPath: binPathOf(vendor),
      apiKey: account?.key,
      apiKeyLabel: account?.label,
    })
    // A diagnosis without `auth` says nothing about providers, so the remembered plan stays.
    if (vendor === 'opencode' && diagnosis.auth) followProviders(diagnosis.auth.providers)
    // Any code other than `ok` marks the vendor as not ready for reviews.
    task.features().review.rememberReviewReadiness(vendor, diagnosis.code === 'ok')
    return withCopy(vendor, withoutKeys(diagnosis, env))
  })

  async function runHandshake(vendor: VendorId): Promise<HandshakeResult> {
    // A missing consent or a failed sync becomes a refusal with its message, so the caller gets a
    // normal result instead of a rejection.
    try {
      if (vendor === 'quorlix') assertQuorlixAccess(onboarding)
      if (vendor === 'codex') await accounts.codex.syncCodexMcp()
    } catch (error) {
      return refuse(messageOf(error))
    }
    // The free engine can't run twice.
    if (vendor === 'quorlix' && sessions.current?.opts.vendor === vendor) {
      // The task's running session already proves that the engine works. Its options are captured
      // as a handshake's would be, and 0 ms stands for no run at all.
      options.captureSessionOptions(sessions.current)
      return { ok: true, ms: 0 }
    }
    const env = accounts.agentEnv(vendor)
    const result = await testHandshake(vendor, { env, binPath: binPathOf(vendor), createSession })
    // Depends on the options alone, not on `ok`: a result that carries them updates the catalog
    // either way.
    if (result.configOptions) options.captureOptions(vendor, result.configOptions)
    return withoutKeys(result, env)
  }

  function handshake(vendor: VendorId) {
    // The wrapper must be reused for later calls: a fresh one on each call would know nothing of a
    // run in progress.
    const flight = handshakeFlight.get(vendor) ?? singleFlight(() => runHandshake(vendor))
    handshakeFlight.set(vendor, flight)
    return flight()
  }

  requests.handle('setup.testHandshake', async (_event, vendor) => {
    if (!isVendorId(vendor)) return withCopy(vendor, { ...refuse(UNKNOWN_VENDOR), code: 'unknown' })
    const error = storeError(vendor)
    if (error) return withCopy(vendor, { ...refuse(error), code: 'unknown' })
    const result = await handshake(vendor)
    // A login that was renewed outside the app changes nothing that a task could notice.
    if (result.ok) for (const { features } of tasks.present()) features?.accounts.agentWorks(vendor)
    if (vendor === 'quorlix')
      return result.code === 'handshake_timeout' ? { ...result, error: '연결 시간 초과' } : result
    const answer = withCopy(vendor, result)
    // When a login wouldn't help, the copy made from the code is kept except for its detail and
    // its actions, which become a recheck and the prompt.
    if (!result.needsNoLogin) return answer
    return {
      ...answer,
      copy: { ...answer.copy, detail: '에이전트가 세션을 열지 못했어요.', actions: ['recheck', 'prompt'] },
    }
  })

  requests.handle('setup.listModels', async (_event, vendor) => {
    if (!isVendorId(vendor)) return refuse(UNKNOWN_VENDOR)
    const error = storeError(vendor)
    if (error) return refuse(error)
    // A handshake is needed only while there is no catalog; otherwise the answer comes from the
    // state without starting an agent.
    if (!options.hasCatalog(vendor)) {
      const result = await handshake(vendor)
      if (!result.ok) return refuse(result.error || '모델 목록을 불러오지 못했어요')
    }
    // The spread comes last, so stored values replace the defaults. With no entry for the vendor
    // it adds nothing, and the page gets `current: null` and an empty list.
    return { ok: true, current: null, options: [], ...state.get().models[vendor] }
  })

  requests.handle('setup.installCommand', (_event, vendor) => installCommand(vendor))

  requests.handle('setup.selfHealPrompt', (_event, payload) => {
    const { vendor: named, diagnosis, handshake } = fieldsOf(payload)
    const { appVersion, vendor } = state.get()
    // An invalid or absent vendor in the payload falls back to the task's own.
    return buildSelfHealPrompt({ appVersion, vendor: isVendorId(named) ? named : vendor, diagnosis, handshake })
  })
}
