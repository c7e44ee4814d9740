import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'
import { itemToolCall } from './item-updates.js'
import type { FileChange, ThreadItem } from './protocol.js'

/** Reports each tool call to the session's policy, also those for which Codex requests no approval. */
export function createToolChecks(
  { mustAsk }: Pick<AgentSessionOptions, 'mustAsk'>,
  requestPermission: (toolCall: PendingToolCall) => Promise<boolean>,
) {
  /** By item. An edit's approval request doesn't say what it changes. */
  const edits = new Map<string, FileChange[]>()

  /** Codex has the tool of an MCP server confirmed like a question of that server. Such a question itself is allowed. */
  async function allowsTool(request: unknown): Promise<boolean> {
    const { serverName, _meta: meta } = fieldsOf(request)
    const { codex_approval_kind: kind, tool_name: tool, tool_params: rawInput } = fieldsOf(meta)
    if (!mustAsk || kind !== 'mcp_tool_call') return true
    const call = { toolCallId: '', title: `mcp.${serverName}.${tool}`, kind: 'other', status: 'pending' } as const
    return requestPermission({ ...call, rawInput })
  }

  return {
    begin: () => edits.clear(),
    /** Also for subagents, whose items aren't shown. Some run without any request, such as a web search. */
    started(item: ThreadItem | undefined) {
      if (item?.type === 'fileChange') edits.set(item.id, item.changes ?? [])
      const call = itemToolCall(item)
      if (item && call) mustAsk?.({ toolCallId: item.id, status: 'pending', ...call })
    },
    changesOf: (itemId: string | undefined) => edits.get(String(itemId)) ?? [],
    allowsTool,
  }
}
