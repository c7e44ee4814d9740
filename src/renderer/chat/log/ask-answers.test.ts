/*
 * Follows a request from its first question to the line that remains of it. Each call to
 * `askNextStep` receives the progress returned by the one before, so the steps of the first test
 * depend on their order. The other tests cover the wording for unanswered questions and for plans.
 */
import { expect, it } from 'vitest'
import type { AskQuestion, AskRequest } from '../../../shared/sessions.js'
import { askAnswerText, askNextStep, unansweredText } from './ask-answers.js'

/**
 * The text is made from the id, so 'a' asks "a?"; `more` is spread last and overrides any default.
 */
const question = (id: string, more: Partial<AskQuestion> = {}): AskQuestion => ({
  id,
  header: '',
  question: `${id}?`,
  options: [],
  multiSelect: false,
  allowOther: true,
  secret: false,
  ...more,
})
const request: AskRequest = {
  kind: 'question',
  questions: [question('a', { header: '몰' }), question('키', { secret: true }), question('c')],
}

it('walks through the questions and answers them together', () => {
  const start = { step: 0, answers: {} }
  // `toBe` compares identity: a blank answer must return the very same object, which the question
  // card relies on to notice that nothing changed.
  expect(askNextStep(request, start, '  ').progress).toBe(start)
  // The value is trimmed and the empty one dropped, leaving one answer.
  const second = askNextStep(request, start, [' 하나 ', ''])
  expect(second).toEqual({ progress: { step: 1, answers: { a: ['하나'] } }, response: null })
  const third = askNextStep(request, second.progress, 's3cret')
  const { response } = askNextStep(request, third.progress, ['둘', '셋'])
  expect(response).toEqual({ answers: { a: ['하나'], 키: ['s3cret'], c: ['둘', '셋'] } })
  // Shows three cases in one line: a header replaces the question text, a secret answer is masked,
  // and several values are joined with commas.
  expect(askAnswerText(request, response)).toBe('몰 · 하나 / 키? · 비공개 답변 / c? · 둘, 셋')
})

it('leaves a question that can still be answered as an invitation', () => {
  const questions = [question('a'), question('b')]
  expect([
    unansweredText({ kind: 'question', questions }),
    unansweredText({ kind: 'question', questions, agentGoesOn: true }),
  ]).toEqual(['답을 받지 못했어요 · a? / b?', '메시지로 답해 주세요 · a? / b?'])
})

it('sums up what was said to a plan', () => {
  const plan: AskRequest = { kind: 'plan', plan: '' }
  expect([
    askAnswerText(plan, { approved: true }),
    askAnswerText(plan, { approved: false, feedback: '영어로' }),
    askAnswerText(plan, null),
  ]).toEqual(['계획 · 이대로 진행', '계획 · 수정 요청: 영어로', null])
})
