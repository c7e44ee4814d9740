import { executedTool } from '../executed-tool.js'
import { fieldsOf, parseJson } from '../read-value.js'

/** The name under which agents know the MCP server of the shop's tools. */
export const SHOP_SERVER = 'wrenfield'
/** The server of the tools for the web app on screen. */
export const SCREEN_SERVER = 'wrenfield-screen'
const BROWSER_SERVER = 'wrenfield-browser'
const SERVER_LABELS = new Map([
  [SHOP_SERVER, '렌필드'],
  [SCREEN_SERVER, '화면'],
  [BROWSER_SERVER, '업무 브라우저'],
])
const BROWSER_TOOLS = new Map([
  ['browser_tabs', '탭 확인'],
  ['browser_open', '페이지 열기'],
  ['browser_snapshot', '페이지 읽기'],
  ['browser_act', '페이지 작업'],
  ['browser_screenshot', '화면 확인'],
  ['browser_close', '탭 닫기'],
  ['browser_run', '페이지 작업 이어가기'],
])
const BROWSER_ACTIONS = new Map([
  ['navigate', '페이지 이동'],
  ['click', '클릭'],
  ['fill', '입력'],
  ['upload', '파일 올리기'],
  ['select', '선택'],
  ['press', '키 입력'],
  ['scroll', '스크롤'],
  ['back', '뒤로 이동'],
  ['forward', '앞으로 이동'],
  ['reload', '새로고침'],
])
const MAX_INPUT_TEXT = 65_536

type Text = string | null | undefined

/** As Claude, Codex and OpenCode write a tool's name. OpenCode's can be split only for the app's own servers. */
const MCP_NAMES = [/^mcp__(.+?)__(.+)$/s, /^mcp\.([^.]+)\.(.+)$/s, /^(wrenfield(?:-[a-z]+)?)_(.+)$/s]

/** Splits an agent's name for a tool into server and tool. */
export function parseMcpTitle(title: Text): { server: string; name: string } | null {
  for (const pattern of MCP_NAMES) {
    const [, server, name] = pattern.exec(title ?? '') ?? []
    if (server && name) return { server, name }
  }
  return null
}

const titleOf = (server: string, tool: string) => `${SERVER_LABELS.get(server) ?? server} · ${tool}`

/** The title on screen for a call of this shop tool. */
export const shopToolTitle = (tool: string): string => titleOf(SHOP_SERVER, tool)

/** The work browser tool that a call runs, if it is one. */
export function browserToolOf(title: Text, name: Text): string | undefined {
  for (const text of [name, title]) {
    const named = parseMcpTitle(text)
    if (named && named.server !== BROWSER_SERVER) return undefined
    const tool = named?.name ?? text ?? ''
    if (BROWSER_TOOLS.has(tool)) return tool
  }
  return undefined
}

function inputOf(input: unknown): Record<string, unknown> {
  if (typeof input !== 'string') return fieldsOf(input)
  return input.length > MAX_INPUT_TEXT ? {} : fieldsOf(parseJson(input))
}

/** The Korean title of a tool call; agents send identifiers, commands or English words. */
export function humanizeToolTitle(title: Text, name?: Text, input?: unknown): string {
  const browserTool = browserToolOf(title, name)
  if (browserTool) {
    const action = browserTool === 'browser_act' && BROWSER_ACTIONS.get(String(inputOf(input).action))
    return titleOf(BROWSER_SERVER, action || BROWSER_TOOLS.get(browserTool) || browserTool)
  }
  const named = parseMcpTitle(name) ?? parseMcpTitle(title)
  return named ? titleOf(named.server, executedTool(named.name, input) ?? named.name) : title || name || '도구 실행'
}

/** A tool's bare name, without its server; empty when it is unknown. */
export function toolNameOf(title: Text, name?: Text, input?: unknown): string {
  for (const text of [name, title]) {
    const tool = parseMcpTitle(text)?.name ?? / · ([\w-]+)$/.exec(text ?? '')?.[1]
    if (tool) return executedTool(tool, input) ?? tool
  }
  return name && /^[\w-]+$/.test(name) ? name : ''
}
