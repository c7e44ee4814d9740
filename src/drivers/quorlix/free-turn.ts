import { setTimeout as wait } from 'node:timers/promises'
import type { PromptResult } from '../../shared/sessions.js'
import { canRetryWithAnotherModel, FALLBACK_MODELS, modelValue } from './quorlix-engine.js'

export interface FreeTurn {
  /** The model that the user sees. */
  selected: string
  attempt(model: string): Promise<PromptResult>
  switchTo(model: string): Promise<void>
  /** True while nothing was shown or done and the user hasn't stopped the turn. */
  isUntouched(): boolean
  onFallback(): void
}

/** Runs a turn on the selected model. If it fails before anything was shown, retries on the hidden one. */
export async function promptWithFallback(turn: FreeTurn): Promise<PromptResult> {
  const { selected } = turn
  let failure: unknown
  for (const model of new Set([selected, ...FALLBACK_MODELS.map(modelValue)])) {
    const isFallback = model !== selected
    let hasPrompt = !isFallback
    try {
      if (isFallback) {
        await turn.switchTo(model)
        // An update may have arrived while the model changed.
        if (!turn.isUntouched()) break
        turn.onFallback()
        hasPrompt = true
      }
      return await turn.attempt(model)
    } catch (error) {
      // The failure of the user's own model is more helpful than that the hidden one isn't available.
      if (hasPrompt) failure = error
      if (!turn.isUntouched() || !canRetryWithAnotherModel(error)) break
    }
  }
  throw failure
}

export interface AttemptLimits {
  /** From the request to its end, even while the answer streams. */
  attemptMs: number
  /** How long to wait for a failed attempt to end. */
  settleMs: number
}

export interface AttemptControl {
  limits: AttemptLimits
  /** Rejects when the provider can't answer. Runs until the signal. */
  watchQuota(signal: AbortSignal): Promise<never>
  stop(): Promise<void>
  /** The agent still works on the failed attempt. */
  onStuck(): void
  /** The answer is complete, and the engine summarises the conversation. */
  isAnswered(): boolean
}

/**
 * Waits for a free model's answer, but no longer than its time limit and only while its provider can answer. The agent
 * must have stopped a failed attempt before another model may be tried.
 */
export async function boundAttempt(
  answer: Promise<PromptResult>,
  { limits: { attemptMs, settleMs }, watchQuota, stop, onStuck, isAnswered }: AttemptControl,
): Promise<PromptResult> {
  const over = new AbortController()
  const { signal } = over
  const expire = async (ms: number, message: string, until?: AbortSignal): Promise<never> => {
    await wait(ms, undefined, { signal: until })
    throw new Error(message)
  }
  const limit = expire(attemptMs, '무료 모델 응답 시간 초과', signal).catch((error) => {
    if (isAnswered()) return answer
    throw error
  })
  try {
    return await Promise.race([answer, watchQuota(signal), limit])
  } catch (error) {
    over.abort()
    const settled = new AbortController()
    try {
      const ended = Promise.all([stop(), answer.catch(() => {})])
      await Promise.race([ended, expire(settleMs, '요청 취소 시간 초과', settled.signal)])
    } catch (stuck) {
      onStuck()
      throw stuck
    } finally {
      settled.abort()
    }
    throw error
  } finally {
    over.abort()
  }
}
