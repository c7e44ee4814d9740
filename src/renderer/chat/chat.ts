import type { AppState } from '../../shared/app-state.js'
import { byId, el } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { bindResizeHandle } from '../shared/resize-handle.js'
import { createComposer } from './composer/composer.js'
import { isComposing } from './composer-action.js'
import { createConversation } from './conversation.js'
import { connectCard, createConnectCard } from './header/connect-card.js'
import { createHeader } from './header/header.js'
import { createUsageBar } from './header/usage-bar.js'
import { createAgentChoices } from './menus/agent-choices.js'
import { createHistoryMenu } from './menus/history-menu.js'
import { ask, type MenuTools } from './menus/menu-tools.js'
import { createModelPicker } from './menus/model-picker.js'
import { createProjectMenu } from './menus/project-menu.js'
import { pageFeatures } from './page-features.js'

const { agent } = window
let state: AppState | null = null

/** Shows one line above the conversation until the next one takes its place. */
function notice(text: string, warn = false) {
  byId('notices').replaceChildren(el('p', warn ? 'notice warn' : 'notice', text))
}

placeIcons()
const conversation = createConversation(agent, {
  notice,
  askChanged: () => composer.askChanged(),
  openReference: (reference) => composer.selectBrowserReference(reference),
})
const composer = createComposer(conversation, notice, agent)
const menuTools: MenuTools = { getState: () => state, notice, save: conversation.save, ask }
createModelPicker(menuTools.getState, createAgentChoices(menuTools, agent))
createProjectMenu(menuTools, agent)
createHistoryMenu(menuTools, agent)
const header = createHeader({ openNewChat, notice }, agent)
const connection = createConnectCard(notice, agent)
const usageBar = createUsageBar(byId('usageBar'), agent)

/** The new conversation opens as a task of its own; this one goes on. */
async function openNewChat() {
  await conversation.save()
  const answer = await ask(agent.newConversation())
  if (!answer.ok) notice(answer.error || '새 작업을 시작하지 못했어요.', true)
}

function renderState(next: AppState) {
  state = next
  const features = pageFeatures(next)
  header.draw(next, features)
  composer.draw(next, features)
  connection.draw(connectCard(next, features))
  usageBar.draw(next)
}

bindResizeHandle(byId('resizeHandle'), (phase) => agent.resizeDrawer(phase))
document.addEventListener('keydown', (event) => {
  if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || !conversation.busy) return
  // An open menu or picture takes this Esc for itself.
  if (!document.querySelector(':popover-open, dialog[open]')) composer.cancelTurn()
})
// The later of the two misses nothing, but not everywhere does it still reach the main process.
for (const type of ['beforeunload', 'pagehide']) window.addEventListener(type, () => conversation.save())
agent.onNotice((text) => notice(text))
agent.onState((next) => {
  // Only now is it sure that a stored conversation is here, or on its way before anything else: a save under its name any
  // earlier could put an empty page in its place.
  conversation.setId(next.conversationId)
  renderState(next)
})
// Shows the agent before the page has finished loading. An answer that fails is made good by the next state.
agent.getState().then(
  (first) => {
    if (first && !('ok' in first)) renderState(first)
  },
  () => {},
)
