import type {
  SDKAssistantMessage,
  SDKPartialAssistantMessage,
  SDKUserMessage,
  SDKUserMessageReplay,
} from '@anthropic-ai/claude-agent-sdk'
import type { createAnswerText } from '../../sessions/answer-text.js'
import type { AgentUpdate } from '../../shared/sessions.js'
import { planEntries, toolInfo, toolResultContent } from './tool-info.js'

type Fields = Readonly<Record<string, unknown>>
interface ToolUse {
  id: string
  name: string
  input: Fields
}

/**
 * Converts the frames of Claude's main conversation into updates, in order and synchronously. Frames of subagents are
 * skipped.
 */
export function createFrameUpdates(
  emit: (update: AgentUpdate) => void,
  answer: ReturnType<typeof createAnswerText>,
  /** Tools that are shown as cards. */
  cardTools: ReadonlySet<string>,
  /** Called for each tool call before it is shown. */
  onToolUse: (tool: ToolUse) => void,
) {
  /** Calls that were not sent to the chat, so their results aren't either. */
  const hiddenCalls = new Set<string>()
  /** The message being streamed, and whether it has brought text since the last complete block. */
  let messageId: string | undefined
  let isStreamed = false
  /** Not every message has an id. */
  let messageCount = 0
  const emitText = (words: string) => emit(answer.add(String(messageCount), words))

  /** Emits a complete text that wasn't streamed. */
  function emitMissingText(text: string, id: string | undefined) {
    if (isStreamed && id === messageId) return
    // The stream broke, and Claude regenerated the answer without streaming.
    const retracted = answer.takeBack()
    if (retracted) emit(retracted)
    emitText(text)
  }

  function showToolUse({ id, name, input }: ToolUse) {
    onToolUse({ id, name, input: input ?? {} })
    const info = toolInfo(name, input ?? {})
    emit({ sessionUpdate: 'tool_call', toolCallId: id, ...info, status: 'in_progress', rawInput: input ?? null })
    if (name === 'TodoWrite' && Array.isArray(input?.todos)) {
      emit({ sessionUpdate: 'plan', entries: planEntries(input.todos) })
    }
  }

  return {
    handleStreamEvent({ parent_tool_use_id: parent, event }: SDKPartialAssistantMessage) {
      if (parent) return
      if (event?.type === 'message_start') {
        messageCount += 1
        messageId = event.message?.id
        isStreamed = false
      }
      if (event?.type !== 'content_block_delta') return
      const { delta } = event
      if (delta?.type === 'text_delta' && delta.text) {
        isStreamed = true
        emitText(delta.text)
      } else if (delta?.type === 'thinking_delta' && delta.thinking) {
        emit({ sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: delta.thinking } })
      }
    },

    /** `hidden`: the frame belongs to a turn that the user has stopped. */
    handleAssistant(frame: SDKAssistantMessage, { hidden = false } = {}) {
      const { parent_tool_use_id: parent, message, error, aborted } = frame
      if (parent || !Array.isArray(message?.content)) return
      for (const block of message.content) {
        if (block.type === 'text') {
          // Answers to commands such as "/usage", and those that weren't streamed, come in this frame only.
          if (block.text && !error && !hidden && !aborted) emitMissingText(block.text, message.id)
          isStreamed = false
          answer.keep()
        } else if (block.type === 'tool_use') {
          if (hidden || cardTools.has(block.name)) hiddenCalls.add(block.id)
          else showToolUse(block as ToolUse)
        }
      }
    },

    handleUser(frame: SDKUserMessage | SDKUserMessageReplay) {
      const { message, parent_tool_use_id: parent, tool_use_result: rawOutput = null } = frame
      // A replayed result must not touch a card of an earlier run.
      if (parent || ('isReplay' in frame && frame.isReplay) || !Array.isArray(message?.content)) return
      for (const block of message.content) {
        if (block.type !== 'tool_result' || hiddenCalls.delete(block.tool_use_id)) continue
        const status = block.is_error === true ? 'failed' : 'completed'
        const content = toolResultContent(block)
        emit({ sessionUpdate: 'tool_call_update', toolCallId: block.tool_use_id, status, content, rawOutput })
      }
    },
  }
}
