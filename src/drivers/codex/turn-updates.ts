import { pathToFileURL } from 'node:url'
import type { createAnswerText } from '../../sessions/answer-text.js'
import type { AgentUpdate, PlanEntry } from '../../shared/sessions.js'
import { itemResult, itemToolCall } from './item-updates.js'
import type { NotificationFields, ThreadItem } from './protocol.js'

const PLAN_STATUS = new Map<unknown, PlanEntry['status']>([
  ['inProgress', 'in_progress'],
  ['completed', 'completed'],
])
/** Begins the id of a call that the model makes from a script. */
const SCRIPT_CALL = 'exec-'
const FAILED: readonly unknown[] = ['failed', 'declined']

/** Converts the events of the running turn into session updates. */
export function createTurnUpdates(emit: (update: AgentUpdate) => void, answer: ReturnType<typeof createAnswerText>) {
  /** Messages whose text was streamed. */
  const streamed = new Set<string>()
  /** Running tools. */
  const openTools = new Map<string, ThreadItem>()
  /** Counts the model's responses. */
  let responses = 0

  const emitThought = ({ delta: text }: NotificationFields) => {
    if (text) emit({ sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text } })
  }

  function toolStarted(item: ThreadItem | undefined): boolean {
    const card = itemToolCall(item)
    if (!item || !card) return false
    openTools.set(item.id, item)
    const script = item.id.startsWith(SCRIPT_CALL) && { scriptRun: responses }
    emit({ sessionUpdate: 'tool_call', toolCallId: item.id, status: 'in_progress', ...card, ...script })
    return true
  }

  function completed(item: ThreadItem | undefined) {
    if (!item) return
    if (item.type === 'agentMessage') {
      if (!streamed.delete(item.id) && item.text) emit(answer.add(item.id, item.text))
      answer.keep()
      return
    }
    if (item.type === 'imageGeneration') {
      // Codex tells its model that the user already sees the picture. As an address, no sign in the path is Markdown.
      if (item.savedPath) emit(answer.add(item.id, `![](<${pathToFileURL(item.savedPath).href}>)`))
      answer.keep()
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
        emit(answer.add(itemId, delta))
      },
    ],
    ['item/reasoning/summaryTextDelta', emitThought],
    ['item/reasoning/textDelta', emitThought],
    ['item/started', ({ item }) => void toolStarted(item)],
    ['item/completed', ({ item }) => completed(item)],
    // Comes after each response, when its calls have ended or a script goes on in the background.
    ['thread/tokenUsage/updated', () => void responses++],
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
    },
    /** Returns the process ids of the running commands; null for one without an id. */
    runningCommands: () =>
      [...openTools.values()].flatMap((item) => (item.type === 'commandExecution' ? (item.processId ?? null) : [])),
    knows: (method: string) => handlers.has(method),
    handle: (method: string, params: NotificationFields) => handlers.get(method)?.(params),
  }
}
