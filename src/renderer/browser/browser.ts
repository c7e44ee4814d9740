/*
 * Draws the work browser's toolbar and sends its actions to the main process. State events and the
 * first request both end in render, which replaces the shared state and redraws the buttons, the
 * address and the notice. User actions go through act, whose answer changes the notice but not the
 * state, so tabs look different only after the next state. The pending edit decides whether a new
 * state may overwrite the typed address.
 */
import { type BrowserPanelAction, type BrowserPanelState, PRODUCT_TAB } from '../../shared/browser.js'
import { byId, setText } from '../shared/elements.js'
import { isComposing } from '../shared/keyboard.js'
import { whileBusy } from '../shared/while-busy.js'

const { browser } = window
const address = byId('address', HTMLInputElement)
const cafe24Button = byId('cafe24', HTMLButtonElement)
const noticeLine = byId('notice')
const pageButtons = (['back', 'forward', 'reload'] as const).map((type) => ({
  type,
  button: byId(type, HTMLButtonElement),
}))

let state: BrowserPanelState = { opened: false, activeTabId: PRODUCT_TAB, tabs: [], notice: '', cafe24: false }
/**
 * The typed address stays in the field until it was submitted and the tab has navigated, or the user has left the field.
 */
let edit: { place: string; sent: boolean } | null = null

const activeTab = () => state.tabs.find(({ tabId }) => tabId === state.activeTabId)
/**
 * Joins the tab and its URL, so that an edit counts as outdated after a switch of tabs as well as
 * after a navigation.
 */
const place = () => `${state.activeTabId} ${activeTab()?.url}`
const isBlank = () => activeTab()?.url === 'about:blank'

/** Why the last action failed. */
let problem = ''

function showNotice(text: string) {
  setText(noticeLine, text)
  noticeLine.title = text
  // The style depends on the text being equal to the last failure, so a state that brings another
  // notice drops it without a reset.
  noticeLine.classList.toggle('problem', text !== '' && text === problem)
}

function showAddress() {
  edit = null
  const url = isBlank() ? '' : (activeTab()?.url ?? '')
  if (address.value !== url) address.value = url
}

function defaultNotice() {
  if (activeTab()?.blocked) return '앞 명령의 결과를 확인하고 있어요.'
  return activeTab()?.sleeping ? '잠든 탭을 다시 여는 중이에요.' : '로그인은 업무 탭에 저장돼요.'
}

function render(next: BrowserPanelState | null) {
  if (!next) return
  state = next
  const tab = activeTab()
  // Unsent text in a focused page stays even if the URL changes beneath it, for example by a
  // redirect.
  if (!edit || (edit.place !== place() && (edit.sent || !document.hasFocus()))) showAddress()
  byId('start').hidden = !isBlank() || tab?.loading === true
  for (const { button } of pageButtons) button.disabled = !tab
  cafe24Button.hidden = !state.cafe24
  showNotice(state.notice || defaultNotice())
}

/** Returns true when the action was carried out. */
async function act(action: BrowserPanelAction) {
  // A rejected request becomes null: no message is shown, the old problem is cleared, and act
  // returns false.
  const answer = await browser.act(action).catch(() => null)
  const message = String(answer?.message ?? '')
  problem = answer?.status === 'failed' ? message : ''
  if (message) showNotice(message)
  return answer?.status === 'succeeded'
}

/** Search words are sent unchanged: the command host builds the search address, by one rule for user and agent. */
async function navigate() {
  const url = address.value.trim()
  if (!url) {
    address.focus()
    return showNotice('검색어 또는 열 주소를 입력해 주세요.')
  }
  // Set before the request, because the state with the new URL may arrive before the answer;
  // render then finds a sent edit at another place and shows the address.
  edit = { place: place(), sent: true }
  const tabId = state.activeTabId
  const arrived = await act({ type: tabId === PRODUCT_TAB ? 'open' : 'navigate', tabId, url })
  // Typing during the request has put an unsent edit here, which must not be overwritten.
  if (arrived && edit?.sent) showAddress()
}

byId('bar').addEventListener('submit', (event) => {
  event.preventDefault()
  void navigate()
})
address.addEventListener('input', () => {
  edit = { place: place(), sent: false }
})
address.addEventListener('focus', () => edit || address.select())
// An edit that belongs to the current tab and URL outlives the loss of focus; one made for another
// place is dropped.
window.addEventListener('blur', () => edit?.place === place() || showAddress())
address.addEventListener('keydown', (event) => {
  if (event.key !== 'Escape' || isComposing(event)) return
  showAddress()
  address.select()
})
for (const { type, button } of pageButtons) {
  button.addEventListener('click', () => act({ type, tabId: state.activeTabId }))
}
cafe24Button.addEventListener('click', async () => {
  await whileBusy(cafe24Button, () => act({ type: 'cafe24-login' }))
})

browser.onState(render)
browser.onFocusAddress(() => {
  showAddress()
  address.focus()
  address.select()
})
// If this request fails, the next state event makes up for it.
browser.getState().then(render, () => {})
