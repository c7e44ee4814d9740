/*
 * Runs the turn reviewer on a fake clock, with a made-up ledger and made-up sessions, and compares
 * the order of what happened as one string. Events, checkpoints and disposals go into the same
 * list, so a session that is closed too late or a checkpoint that moves too early changes the
 * text. The last test covers the change of vendor on its own, without the reviewer.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ledgerTurn } from '../../test/support/ledger-turns.js'
import { failureOf } from '../sessions/failure-words.js'
import type { ReviewEvent } from '../shared/reviews.js'
import type { ReviewVendor } from './review-policy.js'
import { REVIEW_RETRY_PROMPT } from './review-result.js'
import { createTurnReviewer, type ReviewSession } from './turn-review.js'
import { openWithFallback } from './vendor-fallback.js'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const VALID = '{"summary":"됐어요","claims":[]}'
/**
 * The async form also lets promises settle between timers, which the chain of opening, asking and
 * finishing needs.
 */
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** A reviewer whose sessions take 10 ms to open and 100 ms for each answer. `story` lists all events in order. */
function setUp(
  answers: (string | Error)[] | null = [VALID],
  { timeoutMs = 1_000, listen = (_: ReviewEvent) => {} } = {},
) {
  const story: string[] = []
  const asked: string[] = []
  const reviewer = createTurnReviewer({
    timeoutMs,
    ledger: {
      // The reviewed turn is t1, so a latest turn of t2 makes the prompt warn that things may have
      // changed since. The first expected question looks for that warning.
      latestTurnId: () => 't2',
      turnsAfterCheckpoint: (_id, upTo) => (upTo === 'gone' ? [] : [ledgerTurn()]),
      setCheckpoint: (id, turnId) => story.push(`${id} checkpoint ${turnId}`),
    },
    async startReviewSession({ conversationId }) {
      await after(10)
      // Copied for each session, so that a later review gets the same answers from the start.
      const left = [...(answers ?? [])]
      const ask = async (text: string) => {
        asked.push(text)
        await after(100)
        const answer = left.shift()!
        if (answer instanceof Error) throw answer
        return answer
      }
      return answers && { ask, dispose: () => story.push(`${conversationId} dispose`) }
    },
    onEvent(event) {
      story.push(`${event.conversationId} ${event.type === 'failed' ? event.reason : event.type}`)
      listen(event)
    },
  })
  return { reviewer, asked, story: () => story.join(', ') }
}

// The session opens at 10 ms and answers at 110 ms. A limit of 50 ms ends a review that is waiting
// for its answer, so the session is closed before the event. A limit of 5 ms ends it before there
// is a session, which is then closed as soon as it has opened.
it.each([
  [[VALID], 1_000, 'a start, a checkpoint t1, a dispose, a done'],
  [['글쎄요', VALID], 1_000, 'a start, a checkpoint t1, a dispose, a done'],
  [['글쎄요', '글쎄요'], 1_000, 'a start, a dispose, a parse'],
  [[new Error('고장')], 1_000, 'a start, a dispose, a error'],
  [[VALID], 50, 'a start, a dispose, a timeout'],
  [[VALID], 5, 'a start, a timeout, a dispose'],
  [null, 1_000, 'a start, a no_vendor'],
])('answers %j within %i ms: %s', async (answers, timeoutMs, expected) => {
  const { reviewer, story, asked } = setUp(answers, { timeoutMs })
  reviewer.request('a', { upToTurnId: 't1' })
  await settle(2_000)
  expect(story()).toBe(expected)
  const questions = [expect.stringMatching('이후 변경됐을 수 있음'), REVIEW_RETRY_PROMPT]
  expect(asked).toEqual(questions.slice(0, timeoutMs > 10 ? (answers?.length ?? 0) : 0))
})

it('runs two at once, and never starts one that was cancelled in the queue', async () => {
  const { reviewer, story } = setUp(null)
  for (const id of ['a', 'b', 'c', 'd']) reviewer.request(id)
  reviewer.cancel('c')
  reviewer.request('e', { upToTurnId: 'gone' })
  await settle(100)
  // a and b hold both slots. e has no turns and is refused without needing one. d starts once a
  // has ended, and c is passed over.
  expect(story()).toBe(
    'a start, b start, c cancelled, e already_reviewed, a no_vendor, d start, b no_vendor, d no_vendor',
  )
})

it('lets only the newest request run, also one made while the last is being cancelled', async () => {
  const ids: string[] = []
  let isNested = false
  const { reviewer, story, asked } = setUp([VALID], {
    listen(event) {
      if (event.type === 'done') ids.push(event.reviewId)
      if (event.type !== 'failed' || isNested) return
      // Set before the request, because that request cancels the second one and calls this
      // listener again before it returns.
      isNested = true
      ids.push(reviewer.request('a'))
    },
  })
  reviewer.request('a')
  await settle(50)
  reviewer.request('a')
  await settle(500)
  // The second request is replaced while the first is being cancelled, so it never starts and has
  // no session to close. Only the third, made by the listener, reaches `done`.
  expect(story()).toBe('a start, a dispose, a cancelled, a cancelled, a start, a checkpoint t1, a dispose, a done')
  expect([asked.length, ids[1]]).toEqual([2, ids[0]])
})

// A used-up limit or balance moves the review on, and codex is skipped because it fails to open.
// opencode has seen nothing yet, so it gets the record instead of the retry text. Other failures
// reach the caller, as does one that comes after the review has ended.
it.each([
  [failureOf('limit', '한도'), false, ['claude 기록', 'claude 다시', 'claude dispose', 'opencode 기록']],
  [new Error('Insufficient balance.'), false, ['claude 기록', 'claude 다시', 'claude dispose', 'opencode 기록']],
  [new Error('고장'), false, ['claude 기록', 'claude 다시']],
  [failureOf('connection', '끊김'), true, ['claude 기록', 'claude 다시']],
])('after %s (review ended: %s) the next vendor that opens gets the record, or none', async (failure, ended, told) => {
  const story: string[] = []
  const stop = new AbortController()
  async function open(vendor: ReviewVendor): Promise<ReviewSession> {
    if (vendor === 'codex') throw new Error('열리지 않아요.')
    return {
      async ask(text) {
        story.push(`${vendor} ${text}`)
        if (text === '다시') throw failure
        return ''
      },
      dispose: () => story.push(`${vendor} dispose`),
    }
  }
  const session = await openWithFallback(['claude', 'codex', 'opencode'], open, stop.signal)
  await session.ask('기록')
  if (ended) stop.abort()
  const outcome = await session.ask('다시').catch((error) => error.message)
  expect([story, outcome]).toEqual([told, told.length > 2 ? '' : failure.message])
})
