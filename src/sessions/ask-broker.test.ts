/*
 * Checks the two halves of asking the user something: validating what a page sends back, and
 * bringing each waiting question to a single end. The broker tests read the id of a question from
 * the onAsk mock, answer or abort it, and look at the promises last, since a settled promise keeps
 * its first result.
 */
import { expect, it, vi } from 'vitest'
import type { AskRequest } from '../shared/sessions.js'
import { createAskBroker, validateAnswer } from './ask-broker.js'

const choice = { header: '', question: '색은?', options: [], multiSelect: false, allowOther: true, secret: false }
const question: AskRequest = {
  kind: 'question',
  questions: [
    { ...choice, id: 'color' },
    { ...choice, id: 'size' },
  ],
}
const plan: AskRequest = { kind: 'plan', plan: '1. 보기' }

// An answer to some of the questions is enough, as with 'color' without 'size', but one invalid
// entry rejects the whole response. The limits are inclusive: 4,000 characters pass and 4,001
// fail, and 21 texts are one too many. Approving a plan drops the feedback, while refusing it
// requires some.
it.each([
  [
    question,
    { answers: { color: [' 파랑 ', 'x'.repeat(4_000)] } },
    { answers: { color: ['파랑', 'x'.repeat(4_000)] } },
  ],
  [question, {}, null],
  [question, { answers: {} }, null],
  [question, { answers: [['파랑']] }, null],
  [question, { answers: { color: ['파랑'], other: ['x'] } }, null],
  [question, { answers: { color: [3] } }, null],
  [question, { answers: { color: [' '] } }, null],
  [question, { answers: { color: ['x'.repeat(4_001)] } }, null],
  [question, { answers: { color: '파랑' } }, null],
  [question, { answers: { color: [] } }, null],
  [question, { answers: { color: Array(21).fill('파랑') } }, null],
  [question, { approved: true }, null],
  [plan, { approved: true, feedback: '빼 주세요' }, { approved: true }],
  [plan, { approved: false, feedback: ' 줄여 주세요 ' }, { approved: false, feedback: '줄여 주세요' }],
  [plan, { approved: false, feedback: '' }, null],
  [plan, { approved: false }, null],
  [plan, { answers: { color: ['파랑'] } }, null],
  [undefined, { approved: true }, null],
])('takes only an answer to what was asked: %#', (request, response, answer) => {
  expect(validateAnswer(request, response)).toEqual(answer)
})

it('gives each question one end, whoever comes first', async () => {
  const onAsk = vi.fn()
  const onCancel = vi.fn()
  const broker = createAskBroker({ onAsk, onCancel })
  const ask = (signal?: AbortSignal) => {
    // The broker calls onAsk before ask returns, so the mock's last call already holds the id of
    // this question.
    const answered = broker.ask(plan, signal)
    return { answered, askId: onAsk.mock.lastCall?.[0].askId as string }
  }
  const stop = new AbortController()
  const answered = ask(stop.signal)
  // Shares its signal with the question before it. That one is answered before the abort, which
  // removes its listener, so the abort withdraws just this one.
  const cancelled = ask(stop.signal)
  const skipped = ask()
  const refused = ask()

  expect(broker.answer(answered.askId, { approved: true })).toEqual({ ok: true })
  stop.abort()
  expect(broker.answer(answered.askId, { approved: true })).toEqual({ ok: false })
  expect(broker.answer(cancelled.askId, { approved: true })).toEqual({ ok: false })
  expect(broker.answer(skipped.askId, null)).toEqual({ ok: true })
  // An invalid answer also ends the question: the page gets ok false, and the agent gets null
  // instead of waiting on.
  expect(broker.answer(refused.askId, { approved: 'yes' })).toEqual({ ok: false })
  expect(onCancel.mock.calls).toEqual([[{ askId: cancelled.askId }]])

  // With a signal that is already aborted, the question is never shown, so onAsk stays at four
  // calls.
  const late = broker.ask(plan, stop.signal)
  expect(onAsk).toHaveBeenCalledTimes(4)
  const ends = [answered, cancelled, skipped, refused].map((entry) => entry.answered)
  expect(await Promise.all([...ends, late])).toEqual([{ approved: true }, null, null, null, null])
})

it('ends a question that cannot be shown', async () => {
  const onAsk = () => {
    throw new Error('페이지가 없어요')
  }
  // The broker catches the error of onAsk and resolves with null. Uncaught, it would reject the
  // promise.
  expect(await createAskBroker({ onAsk, onCancel: () => {} }).ask(plan)).toBeNull()
})
