/*
 * Shows the connection to the shop, with buttons to change it, and a searchable list of the tools
 * it offers. The sync method redraws the line from the app state and tells the tool list when the
 * connection itself has changed. The list loads lazily, and a request counter makes sure that just
 * the newest load may fill it.
 */
import type { WrenfieldState } from '../../../shared/app-state.js'
import { changeDetector } from '../../../shared/change-detector.js'
import type { McpToolInfo } from '../../../shared/diagnosis.js'
import { searchTools } from '../../../shared/tool-search.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, el, setText } from '../../shared/elements.js'
import { busyButton, buttons, group, statusLine } from '../controls.js'
import { type SetupPage, sourceLabel } from '../setup-page.js'

/**
 * Heading for tools whose category is missing or empty.
 */
const FALLBACK_TOOL_CATEGORY = '기타'

/** Includes the port, so that a development or staging address is recognisable. */
const wrenfieldHost = (url: string) => (url ? URL.parse(url)?.host || url : '렌필드')

function connectionText({ status, source, toolCount, error }: WrenfieldState) {
  // A count of 0 or none is left out, so the line then names only the source.
  if (status === 'connected') return `${sourceLabel(source)}${toolCount ? ` · 도구 ${toolCount}개` : ''}`
  if (status === 'checking') return '확인하는 중…'
  return error ? `미연결 · ${error}` : '미연결'
}

/**
 * The technical name is added only where it differs from the title.
 */
const toolEntry = ({ name, title, description }: McpToolInfo) =>
  group(
    'li',
    '',
    el('b', null, title),
    name !== title && el('code', null, name),
    description && el('p', 'sub', description),
  )

/** The shop's tools by category, with a search. They are requested only when the list is opened. */
function createToolList(isConnected: () => boolean) {
  const fold = byId('tools', HTMLDetailsElement)
  const status = byId('toolsStatus')
  const search = byId('toolSearch', HTMLInputElement)
  const refresh = byId('toolsRefresh', HTMLButtonElement)
  const list = byId('toolList')
  let tools: McpToolInfo[] | null = null
  // One element per tool, built when the tools are loaded. Searching moves these same elements
  // into new groups, so the keys must be the very objects held in tools.
  let entries = new Map<McpToolInfo, HTMLElement>()
  /** An answer to an earlier request is dropped. */
  let request = 0

  function draw() {
    if (!tools?.length) return setText(status, '사용할 수 있는 도구가 없어요.')
    const query = search.value.trim()
    const found = searchTools(tools, query)
    // A Map keeps insertion order, so categories appear in the order of their first match in the
    // search result.
    const groups = new Map<string, McpToolInfo[]>()
    for (const tool of found) {
      const category = tool.category || FALLBACK_TOOL_CATEGORY
      const members = groups.get(category)
      if (members) members.push(tool)
      else groups.set(category, [tool])
    }
    list.replaceChildren(
      ...[...groups].map(([category, members]) =>
        group(
          'div',
          'category',
          group('h3', '', category, el('span', 'hint', `${members.length}개`)),
          group('ul', '', ...members.map((tool) => entries.get(tool))),
        ),
      ),
    )
    list.scrollTop = 0
    if (!query) setText(status, `사용할 수 있는 도구 ${tools.length}개예요.`)
    else setText(status, found.length ? `검색 결과 ${found.length}개예요.` : '검색어와 맞는 도구가 없어요.')
  }

  // Empties the list and returns a new request number, which also invalidates any load still under
  // way. The loading flag keeps the refresh button disabled, and load reads that as its sign that
  // a request is running.
  function clear(text: string, loading: boolean) {
    tools = null
    list.replaceChildren()
    search.disabled = true
    refresh.disabled = loading
    status.textContent = text
    return ++request
  }
  function reset() {
    search.value = ''
    clear(
      isConnected() ? '목록을 펼치면 사용할 수 있는 도구를 조회해요.' : '렌필드를 연결하면 도구 목록을 볼 수 있어요.',
      false,
    )
  }

  async function load() {
    if (!isConnected()) return reset()
    // Stops a second load, for example when reveal opens the list and the toggle event then
    // follows while its request is running.
    if (refresh.disabled) return
    // Must be read before clear, which disables the button and can make it lose the focus.
    const focused = document.activeElement === refresh
    const mine = clear('도구 목록을 불러오는 중이에요…', true)
    const answer = await answerOf(window.setup.wrenfieldTools())
    // If the connection changes during request 1, reset takes number 2 and the new load number 3,
    // so the answer to 1 ends here. It must not enable the button either, as that belongs to the
    // newer load.
    if (mine !== request) return
    refresh.disabled = false
    // The focus returns only if it fell back to the body; a user who has moved elsewhere is left
    // there.
    if (focused && document.activeElement === document.body) refresh.focus()
    if (!answer.ok) return setText(status, answer.error || '도구 목록을 불러오지 못했어요. 새로고침해 주세요.')
    tools = answer.tools
    entries = new Map(tools.map((tool) => [tool, toolEntry(tool)]))
    search.disabled = !tools.length
    draw()
  }

  fold.addEventListener('toggle', () => fold.open && !tools && load())
  refresh.addEventListener('click', load)
  search.addEventListener('input', draw)

  return {
    // The reset has to come first: it enables the refresh button, without which load would return
    // early when a request was still running.
    connectionChanged() {
      reset()
      if (fold.open) void load()
    },
    // Scrolls twice, because the loaded tools change the height of the list after the first
    // scroll.
    async reveal() {
      fold.open = true
      fold.scrollIntoView()
      byId('toolsSummary').focus({ preventScroll: true })
      if (!tools) await load()
      fold.scrollIntoView()
    },
  }
}

/** The settings tab for the connection to the shop and its tools. */
export function createWrenfieldTab(page: SetupPage) {
  const connection = () => page.state().wrenfield
  const toolList = createToolList(() => connection().status === 'connected')
  const lineChanged = changeDetector()
  const connectionChanged = changeDetector()

  const host = el('b')
  const line = statusLine('div', host)
  // Only a failure is written here. A successful connection shows up through the state and the
  // next sync.
  async function requestConnection() {
    const answer = await answerOf(window.setup.wrenfieldConnect())
    if (!answer.ok) line.set('danger', `연결 실패 · ${answer.error || '응답이 없어요'}`)
  }
  const connect = busyButton('연결', 'primary', requestConnection)
  const reconnect = busyButton('다시 연결', '', requestConnection)
  const disconnect = busyButton('연결 해제', '', () => answerOf(window.setup.wrenfieldDisconnect()))
  line.element.append(buttons(connect, reconnect, disconnect))
  line.element.ariaLive = 'polite'
  byId('wrenfieldRow').append(line.element)

  return {
    revealTools: toolList.reveal,
    sync() {
      const state = connection()
      // Comes before the early return, because the address is not part of the connection state
      // that is compared there.
      setText(host, wrenfieldHost(page.state().wrenfieldUrl))
      if (!lineChanged(state)) return
      const connected = state.status === 'connected'
      line.set(connected ? 'ok' : state.status === 'checking' ? 'warn' : 'danger', connectionText(state))
      connect.hidden = connected
      reconnect.hidden = !connected
      disconnect.hidden = !connected
      // A new tool count or error text alone does not discard the loaded list.
      if (connectionChanged(state.status, state.source)) toolList.connectionChanged()
    },
  }
}
