import type { TaskIpcScope } from '../tasks/task-runtime.js'
import type { AppContext } from './app-context.js'
import type { TaskConversation } from './task-conversation.js'

type Facts = Parameters<TaskConversation['save']>[1]

/** Answers what the chat page asks about conversations: its own, which it saves here, and the stored ones. */
export function answerConversationRequests(
  { conversations, opener }: AppContext,
  requests: TaskIpcScope,
  {
    save,
    facts,
    projectId,
    titled,
  }: {
    save: TaskConversation['save']
    /** What is stored beside the items. */
    facts(): Facts
    projectId(): string | null
    /** The conversation has a name now. */
    titled(title: string): void
  },
) {
  requests.handle('agent.saveConversation', (_event, payload) => {
    const { title, ...answer } = save(payload, facts())
    if (title !== undefined) titled(title)
    return answer
  })
  requests.handle('agent.listConversations', conversations.list)
  requests.handle('agent.loadConversation', (_event, id) => conversations.load(String(id)))
  requests.handle('agent.newConversation', () => opener.addTask({ projectId: projectId() }))
  requests.handle('agent.resumeConversation', (_event, id) => opener.openTask(id))
}
