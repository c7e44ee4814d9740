import { answerOf } from './answer-of.js'
import { storedDrafts } from './draft-keys.js'

interface Conversation {
  id: string
  title: string
}

/** Names the conversation and waits for the user's answer. */
function confirm(question: HTMLDialogElement, { title }: Conversation): Promise<boolean> {
  question.querySelector('.subject')!.textContent = title
  question.returnValue = ''
  question.showModal()
  return new Promise((done) => {
    question.addEventListener('close', () => done(question.returnValue === 'yes'), { once: true })
  })
}

/** Deletes a conversation for good, after a question. Returns null if the user keeps it. */
export async function deleteConversation(
  agent: Pick<typeof window.agent, 'deleteConversation'>,
  question: HTMLDialogElement,
  conversation: Conversation,
) {
  const { id } = conversation
  if (!(await confirm(question, conversation))) return null
  const answer = await answerOf(agent.deleteConversation(id))
  if (answer.ok) for (const key of storedDrafts(id)) localStorage.removeItem(key)
  return answer
}
