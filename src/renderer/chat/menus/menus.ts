/*
 * Builds the header's menus once for the page. The project and history menus get the shared tools
 * directly, while the model picker gets the state getter and the choices made from those tools.
 */
import './menus.css'
import type { ChatPage } from '../chat-page.js'
import { createAgentChoices } from './agent-choices.js'
import { createHistoryMenu } from './history-menu.js'
import type { MenuTools } from './menu-tools.js'
import { createModelPicker } from './model-picker.js'
import { createProjectMenu } from './project-menu.js'

/** Adds the menus that the header's buttons open: model, project and history. */
export function addMenus({ agent, getState, notice, conversation }: ChatPage) {
  const tools: MenuTools = { getState, notice, flushSave: conversation.flushSave }
  createModelPicker(getState, createAgentChoices(tools, agent))
  createProjectMenu(tools, agent)
  createHistoryMenu(tools, agent, window.hub)
}
