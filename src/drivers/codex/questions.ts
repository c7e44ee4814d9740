import type { AskQuestion, AskResponse } from '../../shared/sessions.js'
import type { LaterQuestion, Question } from './protocol.js'

/** Converts the questions that Codex waits for to those of the chat. */
export function toQuestions(questions: readonly Question[] = []): AskQuestion[] {
  return questions.flatMap(({ id, header = '', question = '', isOther, isSecret, options }) => {
    if (!id) return []
    const choices = (options ?? []).flatMap(({ label, description }) =>
      label ? [{ label, description: description ?? '' }] : [],
    )
    return {
      id,
      header,
      question,
      options: choices,
      multiSelect: false,
      allowOther: isOther === true || choices.length === 0,
      secret: isSecret === true,
    }
  })
}

/**
 * Converts the questions that newer models ask while they continue to work. They have no ids, and always accept a text.
 */
export const toLaterQuestions = (questions: readonly LaterQuestion[]): AskQuestion[] =>
  toQuestions(
    questions.map(({ title, options }, index) => ({
      id: `${index + 1}`,
      question: title,
      isOther: true,
      options: options?.map((label) => ({ label })),
    })),
  )

/** Returns the answers to such questions as a message to the model; null when there are none. */
export function writeReply(questions: readonly AskQuestion[], response: AskResponse | null): string | null {
  if (!response || !('answers' in response)) return null
  const { answers } = response
  const replies = questions.flatMap(({ id, question }) => {
    const texts = answers[id]
    return texts ? [`${question}\n${texts.join(', ')}`] : []
  })
  return replies.join('\n\n') || null
}
