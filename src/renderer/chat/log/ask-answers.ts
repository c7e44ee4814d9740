import type { AskQuestion, AskRequest, AskResponse } from '../../../shared/sessions.js'

/** The progress of a question card: the current question, and the answers to those before it, by question id. */
export interface AskProgress {
  step: number
  answers: Record<string, string[]>
}

/** The card has a field for other answers than its options. */
export const isOpenQuestion = ({ allowOther, options = [] }: AskQuestion) => allowOther || options.length === 0
/** What is written in the message box answers any question but a permission, which takes only the words of its options. */
export const takesWords = ({ command }: AskQuestion) => !command

const wordsOf = ({ question, command }: AskQuestion) => (command ? `${question}\n${command}` : question)

export const PLAN_QUESTION = '계획을 확인해 주세요'

/** The card in words. */
export const askText = (request: AskRequest): string =>
  request.kind === 'plan' ? PLAN_QUESTION : request.questions.map(wordsOf).join('\n')

const withSubject = (state: string, request: AskRequest) =>
  `${state} · ${request.kind === 'plan' ? '계획' : request.questions.map(({ question }) => question).join(' / ')}`

/** The line that remains of a card without an answer: it names the question. */
export const unansweredText = (request: AskRequest): string =>
  withSubject(
    request.kind === 'question' && request.agentGoesOn ? '메시지로 답해 주세요' : '답을 받지 못했어요',
    request,
  )

/** The line that remains of a card that the user has skipped. */
export const skippedText = (request: AskRequest): string => withSubject('답하지 않고 넘어갔어요', request)

/** The line that remains of an answered card, and is stored: secret answers are not in it. */
export function askAnswerText(
  request: AskRequest | null | undefined,
  response: AskResponse | null | undefined,
): string | null {
  if (!request || !response) return null
  if ('approved' in response) return response.approved ? '계획 · 이대로 진행' : `계획 · 수정 요청: ${response.feedback}`
  if (request.kind === 'plan') return null
  return request.questions
    .filter(({ id }) => response.answers[id])
    .map(({ id, header, question, secret }) => {
      return `${header || question} · ${secret ? '비공개 답변' : response.answers[id]?.join(', ')}`
    })
    .join(' / ')
}

/** Applies the answer to the current question. A blank answer changes nothing: the same progress is returned. */
export function askNextStep<Progress extends AskProgress>(
  request: AskRequest,
  progress: Progress,
  values: string | readonly string[],
): { progress: Progress; response: { answers: AskProgress['answers'] } | null } {
  const questions = request.kind === 'question' ? request.questions : []
  const question = questions[progress.step]
  const given = [values].flat().flatMap((value) => String(value).trim() || [])
  if (!question || given.length === 0) return { progress, response: null }
  const answers = { ...progress.answers, [question.id]: given }
  const step = progress.step + 1
  return { progress: { ...progress, step, answers }, response: step < questions.length ? null : { answers } }
}
