import type { AppState, WrenfieldState } from '../../shared/app-state.js'
import { agentStatusText, statusTone } from '../shared/agent-status.js'
import { byId, el } from '../shared/elements.js'
import { bindResizeHandle } from '../shared/resize-handle.js'

const { agent } = window

/** The shop's data as the empty screen speaks of it; nothing while there is no such connection to speak of. */
function describeConnection(wrenfield: WrenfieldState | undefined): string {
  if (!wrenfield) return ''
  if (wrenfield.status === 'connected') return '렌필드가 연결됐어요.'
  if (wrenfield.status === 'checking') return '렌필드 연결을 확인하는 중이에요.'
  return '렌필드를 연결하면 쇼핑몰 데이터로 답해요.'
}

function renderState(state: AppState) {
  byId('status').hidden = false
  byId('statusDot').className = `dot ${statusTone(state.agent?.status)}`
  byId('statusText').textContent = agentStatusText(state)
  byId('status').title = agentStatusText(state)
  byId('emptySub').textContent = state.agent?.error || describeConnection(state.wrenfield)
}

/** Shows one line above the conversation until the next one takes its place. */
function notice(text: string) {
  byId('notices').replaceChildren(el('p', 'notice', text))
}

bindResizeHandle(byId('resizeHandle'), (phase) => agent.resizeDrawer(phase))
agent.onNotice(notice)
agent.onState(renderState)
// Nothing here waits to be written, so the app may close at once.
agent.onSaveRequest(() => agent.saved())

// A first answer that fails is made good by the next push.
agent.getState().then(
  (state) => state && !('ok' in state) && renderState(state),
  () => {},
)
