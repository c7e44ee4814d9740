import type { Turn } from './scenarios/scenario.js'

/** One model request, parsed from any of the three wire formats. */
export interface ModelRequest {
  turn: Turn
  /** Answers of the model since the user's request that called tools (preparing doesn't count). */
  answersBefore: number
  /** Calls since then that only prepare another: `PREPARING`. */
  prepared: string[]
  /** The number of tool searches for the next call. */
  searches: number
  /** Where Claude Code wants its plan written, while it plans. */
  planFile?: string
  /** Full names of the MCP tools that Claude Code has announced, of which some need a tool search first. */
  announced?: string[]
  /** What a tool is called on the wire. */
  wireNames: Map<string, WireTool>
  model: string
  /** A secondary request of the agent, such as one for a title. */
  aside: boolean
}

export interface WireTool {
  name: string
  namespace?: string
}

/** A message as far as the script needs it. */
export interface Message {
  from: 'user' | 'model' | 'tool'
  text: string
  calls?: string[]
}

const REMINDER = /<system-reminder>[\s\S]*?<\/system-reminder>/g

/** Agents put notes of their own into the user's messages; what is left is what the user sent. */
export const withoutReminders = (text: string) => text.replace(REMINDER, '').trim()

/** The app puts context before the user's text, which is the last paragraph. */
const lastParagraph = (text: string) =>
  text
    .split(/\n\s*\n|\n(?=[^\n]*$)/)
    .at(-1)
    ?.trim() ?? ''

export function readTurn(
  messages: Message[],
  tools: WireTool[],
): Pick<ModelRequest, 'turn' | 'answersBefore' | 'prepared' | 'searches' | 'wireNames' | 'aside'> {
  const wireNames = new Map<string, WireTool>()
  for (const tool of tools) wireNames.set(bareName(tool), tool)
  const start = messages.findLastIndex(({ from, text }) => from === 'user' && text !== '')
  const since = messages.slice(start + 1)
  const prompt = messages[start]?.text ?? ''
  const isStep = ({ calls }: Message) => calls?.some((name) => !PREPARING.has(name))
  const isResult = ({ from }: Message, index: number) => {
    const caller = since.slice(0, index).findLast(({ calls }) => calls?.length)
    return from === 'tool' && (!caller || isStep(caller))
  }
  return {
    wireNames,
    aside: tools.length === 0,
    answersBefore: since.filter(isStep).length,
    prepared: since.flatMap(({ calls = [] }) => calls.filter((name) => PREPARING.has(name))),
    searches: since.slice(since.findLastIndex(isStep) + 1).filter(({ calls }) => calls?.includes('ToolSearch')).length,
    turn: {
      prompt,
      request: lastParagraph(prompt),
      results: since.filter(isResult).map(({ text }) => text),
      tools: [...wireNames.keys()],
      history: messages.slice(0, start).flatMap(({ from, text }) => (from === 'user' && text ? [text] : [])),
    },
  }
}

/** Tools that only find other tools, and the steps of Claude Code before it can show a plan. */
export const PREPARING = new Set(['ToolSearch', 'tool_search', 'EnterPlanMode', 'WritePlan'])

/** MCP tools carry their server's name: `mcp__shop__coupons`, `shop_coupons`. */
function bareName({ name, namespace }: WireTool) {
  if (namespace) return name
  return /^mcp__.+?__(.+)$/.exec(name)?.[1] ?? name
}
