import type { AgentUpdate, PlanEntry } from '../../shared/sessions.js'
import { itemResult, itemToolCall } from './item-updates.js'
import type { NotificationFields, ThreadItem } from './protocol.js'

const PLAN_STATUS = new Map<unknown, PlanEntry['status']>([
  ['inProgress', 'in_progress'],
  ['completed', 'completed'],
])
const FAILED: readonly unknown[] = ['failed', 'declined']

/** Turns what Codex reports of its running turn into updates of the session. */
export function createTurnUpdates(emit: (update: AgentUpdate) => void) {
  /** Answers whose text has come in pieces already. */
  const streamed = new Set<string>()
  /** Tools at work. */
  const openTools = new Map<string, ThreadItem>()

  /** The message that the chat's last words belong to. */
  let speaking: string | null = null

  function say(messageId: string, words: string) {
    // Two messages in a row are two paragraphs.
    const isNext = speaking !== null && speaking !== messageId
    const text = isNext ? `\n\n${words}` : words
    speaking = messageId
    emit({
      sessionUpdate: 'agent_message_chunk',
      content: { type: 'text', text },
      ...(isNext && { startsMessage: true }),
    })
  }
  const think = ({ delta: text }: NotificationFields) => {
    if (text) emit({ sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text } })
  }

  function toolStarted(item: ThreadItem | undefined): boolean {
    const card = itemToolCall(item)
    if (!item || !card) return false
    openTools.set(item.id, item)
    speaking = null
    emit({ sessionUpdate: 'tool_call', toolCallId: item.id, status: 'in_progress', ...card })
    return true
  }

  function completed(item: ThreadItem | undefined) {
    if (!item) return
    if (item.type === 'agentMessage') {
      if (!streamed.delete(item.id) && item.text) say(item.id, item.text)
      return
    }
    if (!openTools.has(item.id) && !toolStarted(item)) return
    openTools.delete(item.id)
    const status = FAILED.includes(item.status) ? 'failed' : 'completed'
    emit({ sessionUpdate: 'tool_call_update', toolCallId: item.id, status, ...itemResult(item) })
  }

  const handlers = new Map<string, (params: NotificationFields) => void>([
    [
      'item/agentMessage/delta',
      ({ itemId = '', delta }) => {
        if (!delta) return
        streamed.add(itemId)
        say(itemId, delta)
      },
    ],
    ['item/reasoning/summaryTextDelta', think],
    ['item/reasoning/textDelta', think],
    ['item/started', ({ item }) => void toolStarted(item)],
    ['item/completed', ({ item }) => completed(item)],
    [
      'turn/plan/updated',
      ({ plan = [] }) => {
        const entries = plan.map(({ step = '', status }) => ({
          content: step,
          status: PLAN_STATUS.get(status) ?? 'pending',
          priority: 'medium',
        }))
        emit({ sessionUpdate: 'plan', entries })
      },
    ],
  ])

  return {
    begin() {
      streamed.clear()
      openTools.clear()
      speaking = null
    },
    /** The process ids of the commands that still run; null for one that has none. */
    runningCommands: () =>
      [...openTools.values()].flatMap((item) => (item.type === 'commandExecution' ? (item.processId ?? null) : [])),
    knows: (method: string) => handlers.has(method),
    handle: (method: string, params: NotificationFields) => handlers.get(method)?.(params),
  }
}
