import type { TaskIpcScope } from '../../tasks/request-router.js'
import type { Services } from '../services.js'
import type { TaskConversation } from '../task-conversation.js'
import type { TaskList } from '../task-interfaces.js'

/** The task list has the older ones. */
const LONGEST_HISTORY = 100

type Facts = Parameters<TaskConversation['save']>[1]

/** Handles the chat page's requests about conversations: its own, which it saves here, and the stored ones. */
export function handleConversationRequests(
  { conversations }: Pick<Services, 'conversations'>,
  requests: TaskIpcScope,
  {
    tasks,
    save,
    facts,
    projectId,
    onTitle,
  }: {
    tasks: Pick<TaskList, 'addTask' | 'openTask'>
    save: TaskConversation['save']
    /** Stored together with the items. */
    facts(): Facts
    projectId(): string | null
    /** Called with the title of a saved conversation. */
    onTitle(title: string): void
  },
) {
  requests.handle('agent.saveConversation', (_event, payload) => {
    const { title, ...answer } = save(payload, facts())
    if (title !== undefined) onTitle(title)
    return answer
  })
  requests.handle('agent.listConversations', () => conversations.list().slice(0, LONGEST_HISTORY))
  requests.handle('agent.loadConversation', (_event, id) => conversations.load(String(id)))
  requests.handle('agent.newConversation', () => tasks.addTask({ projectId: projectId() }))
  requests.handle('agent.resumeConversation', (_event, id) => tasks.openTask(id))
}
