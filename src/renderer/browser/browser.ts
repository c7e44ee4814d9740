import { type BrowserPanelAction, type BrowserPanelState, PRODUCT_TAB } from '../../shared/browser.js'
import { byId } from '../shared/elements.js'

const { browser } = window
const address = byId('address', HTMLInputElement)
const cafe24Button = byId('cafe24', HTMLButtonElement)
const noticeLine = byId('notice')
const pageButtons = (['back', 'forward', 'reload'] as const).map((type) => ({
  type,
  button: byId(type, HTMLButtonElement),
}))

let state: BrowserPanelState = { opened: false, activeTabId: PRODUCT_TAB, tabs: [], notice: '', cafe24: false }
/** The field holds what the user has typed for this tab, which no new state may overwrite. */
let isEdited = false

const activeTab = () => state.tabs.find(({ tabId }) => tabId === state.activeTabId)
const isBlank = () => activeTab()?.url === 'about:blank'

function showNotice(text: string) {
  if (noticeLine.textContent !== text) noticeLine.textContent = text
  noticeLine.title = text
}

function showAddress() {
  isEdited = false
  const url = isBlank() ? '' : (activeTab()?.url ?? '')
  if (address.value !== url) address.value = url
}

function defaultNotice() {
  if (activeTab()?.blocked) return '앞 명령의 결과를 확인하고 있어요.'
  return activeTab()?.sleeping ? '잠든 탭을 다시 여는 중이에요.' : '로그인은 업무 탭에 저장돼요.'
}

function render(next: BrowserPanelState | null) {
  if (!next) return
  const before = activeTab()
  state = next
  const tab = activeTab()
  const hasMoved = tab?.tabId !== before?.tabId || tab?.url !== before?.url
  if (!isEdited || (hasMoved && !document.hasFocus())) showAddress()
  byId('start').hidden = !isBlank()
  for (const { button } of pageButtons) button.disabled = !tab || tab.blocked
  cafe24Button.hidden = !state.cafe24
  showNotice(state.notice || defaultNotice())
}

/** True when the action was carried out. */
async function act(action: BrowserPanelAction) {
  const answer = await browser.act(action).catch(() => null)
  if (answer?.message) showNotice(String(answer.message))
  return answer?.status === 'succeeded'
}

/** Search words go as they are: the command host makes the search address, by the one rule for user and agent. */
async function navigate() {
  const url = address.value.trim()
  if (!url) {
    address.focus()
    return showNotice('검색어 또는 열 주소를 입력해 주세요.')
  }
  const tabId = state.activeTabId
  const arrived = await act({ type: tabId === PRODUCT_TAB ? 'open' : 'navigate', tabId, url })
  if (arrived && address.value.trim() === url) showAddress()
}

byId('bar').addEventListener('submit', (event) => {
  event.preventDefault()
  void navigate()
})
address.addEventListener('input', () => {
  isEdited = true
})
address.addEventListener('focus', () => isEdited || address.select())
address.addEventListener('keydown', ({ key, isComposing }) => {
  if (key !== 'Escape' || isComposing) return
  showAddress()
  address.select()
})
for (const { type, button } of pageButtons) {
  button.addEventListener('click', () => act({ type, tabId: state.activeTabId }))
}
cafe24Button.addEventListener('click', async () => {
  cafe24Button.disabled = true
  await act({ type: 'cafe24-login' })
  cafe24Button.disabled = false
})

browser.onState(render)
browser.onFocusAddress(() => {
  showAddress()
  address.focus()
  address.select()
})
// A first answer that fails is made good by the next push.
browser.getState().then(render, () => {})
