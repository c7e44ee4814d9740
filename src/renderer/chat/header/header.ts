import type { AppState } from '../../../shared/app-state.js'
import { byId } from '../../shared/elements.js'
import { vendorPicture } from '../../shared/vendor-picture.js'
import type { PageFeatures } from '../page-features.js'
import { projectDisplay, summarizeAgent } from './agent-summary.js'

/** Draws the panel's head, and what the empty conversation says of the shop. */
export function createHeader(
  { openNewChat, notice }: { openNewChat(): Promise<void>; notice(text: string, warn: boolean): void },
  agent: Pick<typeof window.agent, 'openTools'>,
) {
  const projectButton = byId('projectBtn')
  const toolsButton = byId('toolsBtn')
  const modelButton = byId('modelBtn')
  const newChatButton = byId('newChatBtn', HTMLButtonElement)
  let vendor = ''

  newChatButton.addEventListener('click', async () => {
    newChatButton.disabled = true
    await openNewChat()
    newChatButton.disabled = false
  })
  toolsButton.addEventListener('click', () => {
    agent.openTools().catch((error: Error) => notice(error.message, true))
  })

  return {
    draw(state: AppState, features: PageFeatures) {
      const summary = summarizeAgent(state)
      modelButton.hidden = !features.models
      modelButton.title = summary.title
      byId('modelName').textContent = summary.name
      if (state.vendor !== vendor) byId('modelMark').replaceChildren(vendorPicture(state.vendor))
      vendor = state.vendor
      const dot = byId('agentDot')
      dot.className = `dot ${summary.tone}`
      dot.hidden = summary.tone === 'ok'

      const project = projectDisplay(state.project)
      projectButton.hidden = !features.projects
      projectButton.title = project.title
      byId('projectName').textContent = project.name

      toolsButton.hidden = !features.shopTools
      toolsButton.title = `${summary.connection} · 눌러서 도구 목록 보기`
      byId('toolCount').textContent = summary.toolCount ? String(summary.toolCount) : ''
      byId('emptySub').textContent = summary.invitation
    },
  }
}
