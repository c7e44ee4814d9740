import { randomUUID } from 'node:crypto'
import { describeFailure } from '../sessions/failure-words.js'
import { maskSecrets } from '../sessions/mask-secrets.js'
import { messageOf } from '../shared/message-of.js'
import type { ReviewEvent, ReviewFailure, ReviewProgress } from '../shared/reviews.js'
import type { VendorId } from '../shared/sessions.js'
import type { LedgerTurn } from './ledger-turn.js'
import { buildReviewPrompt } from './review-prompt.js'
import { askForVerdicts } from './review-result.js'
import type { TurnLedger } from './turn-ledger.js'

export interface ReviewSession {
  /** Resolves the reviewer's whole answer. */
  ask(text: string): Promise<string>
  dispose(): void
}

export interface ReviewStart {
  conversationId: string
  privateMode: boolean
  reviewId: string
  /** Aborted when the review has ended: a session that is still opening is no longer needed. */
  signal: AbortSignal
  /** The folder in which the agent has worked last. */
  cwd: string | undefined
  /** Called for each vendor that receives the record. */
  onReviewer(vendor: VendorId): void
}

interface ReviewJob extends Omit<ReviewStart, 'signal' | 'cwd' | 'onReviewer'> {
  auto: boolean
  turns: LedgerTurn[]
  ended: AbortController
  session?: ReviewSession | null
  timer?: NodeJS.Timeout
}

interface Options {
  ledger: Pick<TurnLedger, 'latestTurnId' | 'turnsAfterCheckpoint' | 'setCheckpoint'>
  /** Resolves null when no vendor can review the conversation. */
  startReviewSession(start: ReviewStart): Promise<ReviewSession | null>
  /** May request or cancel a review from inside the call. */
  onEvent(event: ReviewEvent, origin: { auto: boolean }): void
  timeoutMs?: number
  maxConcurrent?: number
}

const failed = (reason: ReviewFailure, message: string): ReviewProgress => ({ type: 'failed', reason, message })
const CANCELLED = failed('cancelled', '검수를 취소했어요.')

function failedWith(error: unknown) {
  console.warn('[review] 검수하지 못했어요:', maskSecrets(messageOf(error)))
  return failed('error', `검수 중 오류가 났어요: ${describeFailure(error, '에이전트')}`)
}

function attempt(failure: string, step: () => void) {
  try {
    step()
  } catch (error) {
    console.warn(`[review] ${failure}:`, messageOf(error))
  }
}

/** Runs reviews: one per conversation and a few in parallel. The checkpoint moves only with a valid result. */
export function createTurnReviewer(options: Options) {
  const { ledger, startReviewSession, onEvent, timeoutMs = 180_000, maxConcurrent = 2 } = options
  const current = new Map<string, ReviewJob>()
  const queue = new Set<ReviewJob>()
  const running = new Set<ReviewJob>()

  const isSettled = (job: ReviewJob) => job.ended.signal.aborted

  function deliver({ conversationId, reviewId, turns, auto }: ReviewJob, progress: ReviewProgress) {
    const turnIds = turns.map(({ turnId }) => turnId)
    attempt('이벤트 전달 실패', () => onEvent({ conversationId, reviewId, turnIds, ...progress }, { auto }))
  }

  /** Closes the session before the event, and frees the slot after it, whatever the listener starts. */
  function finish(job: ReviewJob, outcome: ReviewProgress) {
    if (isSettled(job)) return
    job.ended.abort()
    clearTimeout(job.timer)
    queue.delete(job)
    if (current.get(job.conversationId) === job) current.delete(job.conversationId)
    attempt('세션 정리 실패', () => job.session?.dispose())
    deliver(job, outcome)
    if (running.delete(job)) pump()
  }

  async function runWork(job: ReviewJob): Promise<ReviewProgress> {
    const { conversationId, privateMode, reviewId, turns } = job
    const { signal } = job.ended
    const onReviewer = (vendor: VendorId) => {
      if (!signal.aborted) deliver(job, { type: 'reviewer', vendor })
    }
    const { turnId: lastTurnId, cwd } = turns.at(-1)!
    const start = { conversationId, privateMode, reviewId, signal, cwd, onReviewer }
    const session = await startReviewSession(start)
    if (signal.aborted) session?.dispose()
    signal.throwIfAborted()
    if (!session) return failed('no_vendor', '검수할 수 있는 업체가 없어요')
    job.session = session

    const laterTurnsExist = ledger.latestTurnId(conversationId) !== lastTurnId
    const prompt = buildReviewPrompt(turns, { laterTurnsExist })
    const result = await askForVerdicts((text) => {
      signal.throwIfAborted()
      return session.ask(text)
    }, prompt)
    signal.throwIfAborted()
    if (!result.ok) return failed('parse', `검수 결과를 읽지 못했어요: ${result.error}`)
    attempt('체크포인트 저장 실패', () => ledger.setCheckpoint(conversationId, lastTurnId))
    return { type: 'done', result }
  }

  async function execute(job: ReviewJob) {
    deliver(job, { type: 'start' })
    if (isSettled(job)) return
    job.timer = setTimeout(finish, timeoutMs, job, failed('timeout', '검수 시간이 초과됐어요.')).unref()
    finish(job, await runWork(job).catch(failedWith))
  }

  function pump() {
    for (const job of queue) {
      if (running.size >= maxConcurrent) return
      queue.delete(job)
      running.add(job)
      void execute(job)
    }
  }

  return {
    /** Returns the review's id at once. The outcome is emitted as events, possibly before this returns. */
    request(conversationId: string, request: { upToTurnId?: string; auto?: boolean; privateMode?: boolean } = {}) {
      const { upToTurnId, auto = false, privateMode = false } = request
      const reviewId = randomUUID()
      const job: ReviewJob = { reviewId, conversationId, auto, privateMode, turns: [], ended: new AbortController() }
      let refusal = failed('already_reviewed', '이 답변까지는 이미 검수했거나 도구 기록이 남아 있지 않아요.')
      try {
        job.turns = ledger.turnsAfterCheckpoint(conversationId, upToTurnId)
      } catch (error) {
        refusal = failedWith(error)
      }
      // Registered first: a request that the cancellation's listener makes must find and replace this one.
      const earlier = current.get(conversationId)
      current.set(conversationId, job)
      if (earlier) finish(earlier, CANCELLED)
      if (job.turns.length === 0) finish(job, refusal)
      if (!isSettled(job)) queue.add(job)
      pump()
      return reviewId
    },

    cancel(conversationId: string) {
      const job = current.get(conversationId)
      if (job) finish(job, CANCELLED)
    },
  }
}

export type TurnReviewer = ReturnType<typeof createTurnReviewer>
