import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { rewriteLastAnswer } from '../../sessions/answer-rewrite/humanize.js'
import { maskSecrets } from '../../sessions/mask-secrets.js'
import { isRateLimitError, resetSecondsFromLimit, runWithRateLimitRetry } from '../../sessions/rate-limit-retry.js'
import { UNUSABLE_STATUSES } from '../../shared/app-state.js'
import { messageOf } from '../../shared/message-of.js'
import type { PromptRunResult } from '../../shared/prompts.js'
import type { PromptBlock } from '../../shared/sessions.js'
import type { AccountsFeature, TurnOutcome } from '../features/task-features.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import type { TaskSessions } from '../session/task-sessions.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'
import { createPromptBuilder, type PromptDependencies, type PromptRequest } from './build-prompt.js'
import { cutOffBy, describeEnd, type TurnEnd } from './cut-off-turn.js'
import { createLoopCorrection } from './loop-correction.js'
import { describeTurnFailure } from './turn-failure.js'
import type { TurnWatch } from './turn-progress.js'
import type { TurnSteps } from './turn-steps.js'

export const NOT_READY = '에이전트가 아직 준비되지 않았어요.'
export const CHANGED = '세션이 변경되었어요. 다시 시도해 주세요.'

interface PromptRunDependencies extends PromptDependencies {
  shop: Pick<TaskShop, 'knowledge' | 'promptNote'>
  sessions: TaskSessions
  conversation: TaskConversation
  turnSteps: TurnSteps
  turnWatch: TurnWatch
}

interface SendingEvents {
  /** The user has pressed stop since the request arrived. */
  wasStopped(): boolean
  /** Called when the prompt is sent to the agent. */
  onSent(): void
}

/** Returns a function that runs one turn of the agent for one request of the user. */
export function createPromptRun(
  services: Pick<Services, 'shell' | 'urlLedger' | 'userDataDir' | 'lastRateLimit'>,
  task: TaskContext,
  parts: PromptRunDependencies,
) {
  const { shop, sessions, conversation, project, turnSteps, turnWatch } = parts
  const { state, notice } = task
  const buildPrompt = createPromptBuilder(services, task, parts)

  const record = (type: string, data: object) =>
    void runStep('diagnostics', () => task.features().diagnostics.record(type, data))

  /** Returns when the limit resets that has refused a request, as the agent has reported it. */
  const reportedReset = (error: unknown): number | null =>
    (error as { resetAt?: number }).resetAt ??
    (state.get().vendor === 'claude' ? resetSecondsFromLimit(services.lastRateLimit.report) : null)

  const send = (session: AgentSessionBase, prompt: string | PromptBlock[], isCurrent: () => boolean) =>
    runWithRateLimitRetry({
      run: () => session.prompt(prompt),
      getResetAt: (error) => reportedReset(error) ?? task.features().accounts.usageResetAt(session),
      canRetry: () => !session.turnHasTools,
      isCancelled: () => session.userCancelled || session.disposed || !isCurrent(),
      onWait: ({ resetAt }) => session.reportDelay({ reason: 'limit', until: resetAt! * 1_000 }),
    })

  const recordKeyStatus: AccountsFeature['recordKeyStatus'] = (session, status) =>
    void runStep('accounts', () => task.features().accounts.recordKeyStatus(session, status))

  /** Starts another session, which gets a summary of the conversation. */
  async function replaceLost(text: string, replaced: string): Promise<PromptRunResult> {
    conversation.handOver()
    void sessions.startSession()
    await sessions.settled()
    const { status, error } = state.get().agent
    if (UNUSABLE_STATUSES.includes(status)) return { error: error || text, closed: false }
    if (sessions.current) return { error: replaced, closed: false }
    state.set({ agent: { status: 'closed', mcpConnected: false, error: text } })
    return { error: text, closed: true }
  }

  /** Tells the user, and the agent with its next request, about a turn that has ended without a whole answer. */
  function closeTurn(end: TurnEnd) {
    const cutOff = describeEnd(turnWatch.items(), end)
    conversation.remind(cutOff.reminder)
    // The user knows that she has stopped it.
    if (end !== 'cancelled') task.sendToChat('agent.onTurnNote', cutOff.text)
    return cutOff
  }

  /** Replaces an answer that is hard to read by a plainer one. The next request doesn't wait for that. */
  function improveAnswer(session: AgentSessionBase, question: string) {
    void rewriteLastAnswer({
      // Only Claude's sessions can rewrite.
      session: session as Parameters<typeof rewriteLastAnswer>[0]['session'],
      original: turnWatch.answer(),
      question,
      devMode: project.folder() !== null,
      loadHistory: conversation.history,
      isCurrent: () => !session.userCancelled && sessions.current === session && !task.closed,
      send: (record) => task.sendToChat('agent.onUpdate', record),
      warn: (error) => console.warn('[rewrite] 답을 다시 쓰지 못했어요:', maskSecrets(messageOf(error))),
    })
  }

  return async function runPrompt(
    request: PromptRequest,
    { wasStopped, onSent }: SendingEvents,
  ): Promise<PromptRunResult> {
    const { text } = request
    const noConsent = sessions.consentRefusal()
    if (noConsent) return { error: noConsent.error }
    const session = sessions.current
    if (!session) {
      task.activity.finish(true)
      return { error: NOT_READY }
    }
    const { startGen } = sessions
    const isCurrent = () => sessions.startGen === startGen && !task.closed
    try {
      const refusal = await turnSteps.refusal()
      if (refusal) return { error: refusal }
    } catch (error) {
      task.activity.finish(true)
      return { error: messageOf(error) }
    }
    if (!isCurrent()) return { error: CHANGED }
    if (wasStopped()) return { stopReason: 'cancelled' }

    const resumeContext = conversation.takeResumeContext(text)
    let outcome: TurnOutcome = { failed: true }
    /** Why the loop correction has stopped the turn; empty when it hasn't. */
    let loopReason = ''
    const stopped = (text: string) => {
      loopReason = text
      notice(text)
    }
    turnWatch.begin(createLoopCorrection(session, { notice, stopped, record, turnWatch }))
    turnSteps.begin(request)
    try {
      session.turnHasOutput = false
      // A stop from here on cancels this request.
      const { vendor } = state.get()
      const { block: knowledge } = await shop.knowledge.forTurn(session, {
        text,
        vendor,
        devMode: project.folder() !== null,
      })
      const built = await buildPrompt(session, request, { resumeContext, knowledge })
      if (!built.ok) {
        conversation.giveBack()
        return { error: built.error! }
      }
      // Check again: the steps above can take seconds.
      await task.features().ade.checkWorktree()
      if (!isCurrent()) throw new Error(CHANGED)
      if (session.userCancelled) {
        conversation.giveBack()
        outcome = { failed: false, stopReason: 'cancelled' }
        return { stopReason: 'cancelled' }
      }
      onSent()
      const { stopReason } = await send(session, built.prompt, isCurrent)
      // After the loop guard's stop there are no more updates, and the calls that it interrupted never end.
      const mayStillAnswer = turnWatch.steered && !session.answersBeforeTurnEnd
      if (mayStillAnswer && !loopReason) await turnWatch.waitForTurnQuiet()
      if (sessions.current === session && state.get().agent.status !== 'ready') {
        state.set({ agent: { status: 'ready', error: null } })
      }
      // The loop guard's stop is a failure. As a plain cancellation the page would show it as the user's own, the task
      // list as a success.
      const isLoop = loopReason && stopReason === 'cancelled'
      const end = isLoop ? 'error' : cutOffBy(stopReason, turnWatch.items())
      // A correction may need no answer.
      const notice = end && !(end === 'silent' && turnWatch.steered) ? closeTurn(end).text : undefined
      if (isLoop) return { error: loopReason }
      outcome = { failed: false, stopReason }
      if (stopReason !== 'cancelled') recordKeyStatus(session, null)
      if (!end) improveAnswer(session, text)
      return { stopReason, ...(notice && { notice }) }
    } catch (error) {
      turnSteps.fail(error)
      const words = session.privateDiagnostics ? '요청 오류' : maskSecrets(messageOf(error))
      console.warn(`[${session.opts.vendor}] 답하지 못했어요:`, words)
      const hasBegun = turnWatch.items().some(({ kind }) => kind === 'agent' || kind === 'tools')
      const resetAt = isRateLimitError(error) ? reportedReset(error) : null
      const failure = describeTurnFailure(error, state.get().vendor, session.opts, resetAt)
      const end = failure.kind === 'lost' || session.disposed ? 'lost' : 'error'
      const mayBeDone = hasBegun && closeTurn(end).reminder !== ''
      if (!session.turnHasOutput) conversation.giveBack()
      if (failure.kind === 'lost') {
        // Else the line below the turn says to look first.
        const again = (words: string) => (mayBeDone ? '' : ` ${words}다시 보내 주세요.`)
        if (isCurrent()) return await replaceLost(failure.text, failure.replaced + again('방금 요청을 '))
        return { error: `세션을 새로 열면서 방금 질문은 멈췄어요.${again('')}` }
      }
      if (failure.keyStatus) recordKeyStatus(session, failure.keyStatus)
      if (session.disposed) sessions.lose(session, failure.text)
      else if (failure.status && isCurrent()) state.set({ agent: { status: failure.status, error: failure.text } })
      return { error: failure.text }
    } finally {
      turnWatch.end()
      await turnSteps.end(outcome)
    }
  }
}
