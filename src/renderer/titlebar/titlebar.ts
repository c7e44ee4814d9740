import type { AppState } from '../../shared/app-state.js'
import { type BrowserPanelAction, type BrowserPanelState, PRODUCT_TAB } from '../../shared/browser.js'
import type { TaskView } from '../../shared/tasks.js'
import { statusTone } from '../shared/agent-status.js'
import { byId, label } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { createTabStrip } from './tab-strip.js'
import { agentButtonTitle, describeActivity, describeUpdate } from './titlebar-words.js'

const { agent } = window
const platform = decodeURIComponent(location.hash.slice(1))
const command = (key: string) => (platform === 'darwin' ? `⌘${key}` : `Ctrl+${key}`)

const agentButton = byId('agent')
const browserButton = byId('browser')
const railButton = byId('taskRail')
const updateButton = byId('update', HTMLButtonElement)
const updateText = byId('updateText')

let panelOpen = false
let tasks: TaskView | null = null
let state: AppState | null = null
/** Identifies the latest install request; answers to earlier ones are ignored. */
let updateClick: object | null = null

const strip = createTabStrip(byId('tabs'), {
  select: (tabId) => browserAction({ type: 'select', tabId }),
  close: (tabId) => browserAction({ type: 'close', tabId }),
})

async function browserAction(action: BrowserPanelAction) {
  try {
    const answer = await agent.browserAction(action)
    if ('ok' in answer && !answer.ok) {
      browserButton.title = String(answer.message || '탭을 열지 못했어요. 다시 시도해 주세요.')
    }
  } catch {
    browserButton.title = '브라우저 연결을 확인해 주세요.'
  }
}

function setOpen(button: HTMLElement, open: boolean) {
  button.classList.toggle('open', open)
  button.ariaPressed = String(open)
}

function drawAgentButton() {
  const activity = describeActivity(tasks, state?.turn)
  const { running, attention } = activity
  byId('agentDot').className = `dot ${state ? statusTone(state.agent?.status) : ''}`
  byId('agentDot').hidden = running > 0 || attention > 0
  byId('ring').hidden = running === 0
  byId('running').hidden = running === 0
  byId('running').dataset.badge = `${running}개 실행 중`
  byId('bell').hidden = attention === 0
  byId('attention').hidden = attention === 0
  byId('attention').dataset.badge = String(attention)
  agentButton.classList.toggle('alert', attention > 0)
  setOpen(agentButton, panelOpen)
  label(agentButton, agentButtonTitle(activity, panelOpen, command('J')))
}

function drawUpdateButton() {
  const update = describeUpdate(state?.update)
  updateButton.hidden = !update
  if (!update) return
  updateButton.disabled = updateClick !== null || update.busy
  updateButton.classList.toggle('failed', update.failed)
  updateButton.title = update.title
  updateText.textContent = update.text
}

function applyState(next: AppState) {
  // The user declined the restart, or it failed: the button is enabled again.
  if (state?.update?.phase === 'confirming' && next.update?.phase === 'ready') updateClick = null
  state = next
  drawAgentButton()
  drawUpdateButton()
}

function applyTasks(view: TaskView) {
  tasks = view
  drawAgentButton()
}

function applyBrowser(next: BrowserPanelState) {
  setOpen(browserButton, next.opened)
  label(browserButton, `브라우저 탭 ${next.opened ? '접기' : '열기'}`)
  byId('tabCount').hidden = next.tabs.length === 0
  byId('tabCount').dataset.badge = String(next.tabs.length)
  strip.draw(next)
}

async function installUpdate() {
  if (updateClick) return
  const click = {}
  updateClick = click
  updateButton.disabled = true
  updateText.textContent = state?.update?.store ? 'Store 여는 중…' : '설치 확인 중…'
  const failed = await agent.installUpdate().then(
    () => false,
    () => true,
  )
  if (updateClick !== click) return
  updateClick = null
  drawUpdateButton()
  if (failed) updateText.textContent = '업데이트 실패 · 다시 시도'
}

document.documentElement.dataset.platform = { darwin: 'mac', win32: 'win' }[platform] ?? 'other'
placeIcons()
byId('shortcut').dataset.badge = command('J')
label(byId('reload'), `렌필드 화면 새로고침 (${command('R')})`)
strip.draw({ tabs: [], activeTabId: PRODUCT_TAB })
drawAgentButton()

agentButton.addEventListener('click', () => agent.toggleDrawer())
browserButton.addEventListener('click', () => agent.toggleBrowser())
railButton.addEventListener('click', () => agent.toggleTaskRail())
updateButton.addEventListener('click', installUpdate)
byId('newTab').addEventListener('click', () => browserAction({ type: 'new-tab' }))
byId('reload').addEventListener('click', () => agent.reloadWeb())
byId('settings').addEventListener('click', () => agent.openSettings())

agent.onState(applyState)
agent.onTaskState(applyTasks)
agent.onBrowserState(applyBrowser)
agent.onDrawer(({ open }) => {
  panelOpen = open
  drawAgentButton()
})
agent.onFullScreen(({ on }) => void document.documentElement.classList.toggle('full-screen', on))
agent.onTaskRail(({ open }) => {
  setOpen(railButton, open)
  label(railButton, `작업 레일 ${open ? '닫기' : '열기'}`)
})

// If this request fails, the next event makes up for it.
agent.listTasks().then(
  (view) => view && applyTasks(view),
  () => {},
)
agent.getState().then(
  (first) => first && !('ok' in first) && applyState(first),
  () => {},
)
