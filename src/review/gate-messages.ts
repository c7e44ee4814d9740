import { EXECUTE_TOOL, executedTool } from '../shared/executed-tool.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'
import { isReadOnlyTool } from './review-policy.js'

export const DENIED_TEXT = '검수 세션은 조회 도구만 쓸 수 있어요.'

export type Message = Record<string, unknown> & { method: string }

export const isRequestItem = (value: unknown): value is Message =>
  isRecord(value) &&
  typeof value.method === 'string' &&
  value.method !== '' &&
  (value.method !== 'tools/call' || typeof fieldsOf(value.params).name === 'string')

const hasId = (message: unknown) => Object.hasOwn(fieldsOf(message), 'id')
const isResponse = (message: unknown) => hasId(message) && typeof fieldsOf(message).method !== 'string'
const mayCall = (name: unknown) => typeof name === 'string' && isReadOnlyTool(name)

const refusalOf = ({ id }: Message) => ({
  jsonrpc: '2.0',
  id,
  result: { isError: true, content: [{ type: 'text', text: DENIED_TEXT }] },
})

/**
 * Separates the messages of one HTTP request into allowed and refused ones, and rewrites the responses. `hidden`
 * collects the tools with a reading name that their server marks as writing.
 */
export function filterMessages(messages: readonly Message[], hidden: Set<unknown>) {
  const held = new Set(
    messages.filter(({ method, params }) => {
      const { name, arguments: input } = fieldsOf(params)
      const tool = executedTool(String(name), input) ?? name
      return method === 'tools/call' && (!mayCall(tool) || hidden.has(tool))
    }),
  )
  const listIds = new Set(messages.filter(({ method }) => method === 'tools/list').map(({ id }) => id))

  function filterTools(tools: unknown[]) {
    return tools.map(fieldsOf).flatMap((tool) => {
      const annotations = fieldsOf(tool.annotations)
      // A call of this one is judged by the tool that it runs.
      if (tool.name !== EXECUTE_TOOL) {
        if (!mayCall(tool.name)) return []
        if (annotations.readOnlyHint === false) hidden.add(tool.name)
      }
      // Without the hint Codex would ask for a confirmation, and no user is there to give it.
      return hidden.has(tool.name) ? [] : [{ ...tool, annotations: { ...annotations, readOnlyHint: true } }]
    })
  }

  function rewriteResponse(answer: unknown): unknown {
    if (Array.isArray(answer)) return answer.map(rewriteResponse)
    if (!isRecord(answer) || !isResponse(answer) || !listIds.has(answer.id)) return answer
    const result = fieldsOf(answer.result)
    return Array.isArray(result.tools) ? { ...answer, result: { ...result, tools: filterTools(result.tools) } } : answer
  }

  return {
    forwarded: messages.filter((message) => !held.has(message)),
    refusals: [...held].filter(hasId).map(refusalOf),
    listsTools: listIds.size > 0,
    rewriteResponse,

    /** The server's responses and the gate's refusals, in the order of the requests. */
    mergeBatch(answer: unknown): unknown[] {
      const byId = new Map([answer].flat().flatMap((one) => (isResponse(one) ? [[fieldsOf(one).id, one]] : [])))
      return messages.filter(hasId).flatMap((one) => (held.has(one) ? refusalOf(one) : (byId.get(one.id) ?? [])))
    },
  }
}
