/*
 * Connects the header's buttons to the agent and redraws the header from each state that arrives.
 * Clicks only send requests; the labels, tooltips and the connection line change in the state
 * listener, from summaries computed anew each time. The one value kept between states is the
 * vendor whose picture is on screen.
 */
import './header.css'
import { messageOf } from '../../../shared/message-of.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, setText } from '../../shared/elements.js'
import { vendorPicture } from '../../shared/vendor-picture.js'
import { whileBusy } from '../../shared/while-busy.js'
import type { ChatPage } from '../chat-page.js'
import { projectDisplay, summarizeAgent } from './agent-summary.js'

/** Draws the panel's header, and the shop's connection in the empty conversation. */
export function addHeader({ agent, onState, notice, conversation }: ChatPage) {
  const projectButton = byId('projectBtn')
  const toolsButton = byId('toolsBtn')
  const modelButton = byId('modelBtn')
  const newChatButton = byId('newChatBtn', HTMLButtonElement)
  // Empty until the first state, which therefore differs from it and draws the picture.
  let vendor = ''

  /** The new conversation opens as a task of its own; this one continues. */
  async function openNewChat() {
    // Awaited first, so the save has finished before the new conversation is requested; if it
    // rejects, no request is made.
    await conversation.flushSave()
    const answer = await answerOf(agent.newConversation())
    if (!answer.ok) notice(answer.error || '새 작업을 시작하지 못했어요.', true)
  }

  newChatButton.addEventListener('click', () => whileBusy(newChatButton, openNewChat))
  toolsButton.addEventListener('click', () => {
    agent.openTools().catch((error) => notice(messageOf(error), true))
  })

  onState((state) => {
    const summary = summarizeAgent(state)
    modelButton.hidden = false
    modelButton.title = summary.title
    byId('modelName').textContent = summary.name
    // Must run before `vendor` is updated below, or the two would always be equal and the picture
    // would never change.
    if (state.vendor !== vendor) byId('modelMark').replaceChildren(vendorPicture(state.vendor))
    vendor = state.vendor
    const dot = byId('agentDot')
    dot.className = `dot ${summary.tone}`
    // The dot appears only for 'warn' and 'danger'.
    dot.hidden = summary.tone === 'ok'

    const project = projectDisplay(state.project)
    projectButton.hidden = false
    projectButton.title = project.title
    byId('projectName').textContent = project.name

    toolsButton.title = `${summary.connection} · 눌러서 도구 목록 보기`
    // Without a count the template ends in a space, which `trim` removes.
    toolsButton.ariaLabel = `렌필드 도구 ${summary.toolCount || ''}`.trim()
    byId('toolCount').textContent = summary.toolCount ? String(summary.toolCount) : ''
    setText(byId('emptySub'), summary.invitation)
  })
}
