import type { Exchange, Turn } from './scenarios/scenario.js'
import { summaryFor, withoutSummaries } from './summaries.js'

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
  /** The script of Codex for which the model has to wait. */
  runningScript?: string
  /** Full names of the MCP tools that Claude Code has announced, of which some need a tool search first. */
  announced?: string[]
  /** What a tool is called on the wire. */
  wireNames: Map<string, WireTool>
  model: string
  /** A secondary request of the agent, such as one for a title. */
  aside: boolean
  /** The response to a request for a summary of the conversation. */
  summary: string | null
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

/** Lines of the context that the app puts before the user's text. */
const CONTEXT =
  /^(?:\[이 대화의 쇼핑몰: |\[지난 요청: |\[렌필드 화면 참고 데이터|이 데이터는 사용자가 보는 화면|이 화면이 불러온 API 응답|\d+\. \[d\d+\] |최근 캡처한 화면 API|요약에 충분하고|이 요청이 참조한 업무 브라우저|\{"tabId":|지금 보고 있는 렌필드 화면을 보이는|첨부한 그림의 파일: |\[이전 대화 끝\.|<\/knowledge-context>|끝나면 바뀐 파일, 테스트 결과|\[Request interrupted)/
/** A link to an attached file, a note about one, or what OpenCode puts in place of a picture for a model without pictures. */
const ATTACHED =
  /^\[@.*\]\(file:.*\)$|^\[다음 그림 \d+장은 .*\]$|^\['.*' 파일은 UTF-8로 바꾼 사본이에요\. .*\]$|^ERROR: Cannot read .* Inform the user\.$/

/** What the user has typed, without the app's context and the links to attached files. */
function typedText(prompt: string) {
  // A review's record may hold anything, also another turn's context.
  if (/<data-[0-9a-f]{16}>/.test(prompt)) return prompt.trim()
  const lines = prompt.split('\n').filter((line) => !ATTACHED.test(line))
  return lines
    .slice(lines.findLastIndex((line) => CONTEXT.test(line)) + 1)
    .join('\n')
    .trim()
}

/** A task of the agent itself, such as one for a title, ends with the text that it is about. */
const lastParagraph = (text: string) =>
  text
    .split(/\n\s*\n|\n(?=[^\n]*$)/)
    .at(-1)
    ?.trim() ?? ''

/** What was said before a change of agent. The app puts it before the new agent's first request. */
function handedOver(prompt: string): Exchange[] {
  const [, block = ''] = /\[이전 대화 내용[^\n]*\n([\s\S]*)\n\[이전 대화 끝\./.exec(prompt) ?? []
  const exchanges: Exchange[] = []
  for (const [, speaker, text = ''] of block.matchAll(
    /^(사용자|에이전트): ([\s\S]*?)(?=\n(?:사용자|에이전트): |(?![\s\S]))/gm,
  )) {
    if (speaker === '사용자') exchanges.push({ request: text, answer: '' })
    else if (exchanges.length > 0) exchanges.at(-1)!.answer += text
  }
  return exchanges
}

/** The conversation up to the last request, oldest first. */
function exchangesBefore(messages: readonly Message[], start: number): Exchange[] {
  const exchanges: Exchange[] = []
  messages.slice(0, start + 1).forEach(({ from, text }, index) => {
    if (from === 'user' && text) {
      exchanges.push(...handedOver(text))
      if (index < start) exchanges.push({ request: typedText(text), answer: '' })
    } else if (exchanges.length > 0 && (from === 'model' || messages[index + 1]?.from === 'user')) {
      // Where the user has broken in, only the last call's result tells what was done.
      exchanges.at(-1)!.answer += text
    }
  })
  return exchanges
}

export function readTurn(
  sent: Message[],
  tools: WireTool[],
): Pick<ModelRequest, 'turn' | 'answersBefore' | 'prepared' | 'searches' | 'wireNames' | 'aside' | 'summary'> {
  const messages = withoutSummaries(sent)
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
    summary: summaryFor(sent),
    answersBefore: since.filter(isStep).length,
    prepared: since.flatMap(({ calls = [] }) => calls.filter((name) => PREPARING.has(name))),
    searches: since.slice(since.findLastIndex(isStep) + 1).filter(({ calls }) => calls?.includes('ToolSearch')).length,
    turn: {
      prompt,
      request: tools.length === 0 ? lastParagraph(prompt) : typedText(prompt),
      results: since.filter(isResult).map(({ text }) => text),
      tools: [...wireNames.keys()],
      history: exchangesBefore(messages, start),
    },
  }
}

/** Tools that only find others or wait for them, and the steps of Claude Code before it can show a plan. */
export const PREPARING = new Set(['ToolSearch', 'wait', 'EnterPlanMode', 'WritePlan'])

/** MCP tools carry their server's name: `mcp__shop__coupons`, `shop_coupons`. */
function bareName({ name, namespace }: WireTool) {
  if (namespace) return name
  return /^mcp__.+?__(.+)$/.exec(name)?.[1] ?? name
}
