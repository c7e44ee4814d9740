import type { TaskLayout } from '../../runtime/task-interfaces.js'
import { PANEL_MIN, TASK_RAIL_MIN } from '../../runtime/ui-state.js'
import type { Rectangle } from '../../shell/shell.js'

export const HEADER_HEIGHT = 40
/** The web app's minimum width while the chat panel or the rail is resized. */
export const WEB_MIN_WIDTH = 400

/** The rail's maximum width, beside the narrowest chat panel. */
export const taskRailMax = (contentWidth: number) => Math.max(TASK_RAIL_MIN, contentWidth - PANEL_MIN - WEB_MIN_WIDTH)

/** The chat panel's maximum width, beside the rail. */
export const panelMax = (contentWidth: number, railWidth: number) =>
  Math.max(PANEL_MIN, contentWidth - railWidth - WEB_MIN_WIDTH)

/** Bounds of web app and chat panel during the panel's slide, which moves the panel and keeps its width. */
export function drawerBounds(
  { width, height }: { width: number; height: number },
  panelWidth: number,
  progress: number,
  top: number,
): { visible: number; web: Rectangle; chat: Rectangle } {
  const visible = Math.round(panelWidth * progress)
  const below = Math.max(0, height - top)
  return {
    visible,
    web: { x: 0, y: top, width: width - visible, height: below },
    chat: { x: width - visible, y: top, width: panelWidth, height: below },
  }
}

export interface WindowLayout extends TaskLayout {
  titleBar: Rectangle
  rail: Rectangle
}

/** Computes the bounds of all views in the window. */
export function layoutWindow(
  content: { width: number; height: number },
  state: { railOpen: boolean; railWidth: number; panelWidth: number; progress: number },
): WindowLayout {
  const railWidth = state.railOpen ? Math.min(state.railWidth, taskRailMax(content.width)) : 0
  const panelWidth = Math.min(state.panelWidth, panelMax(content.width, railWidth))
  const { visible, web, chat } = drawerBounds(content, panelWidth, state.progress, HEADER_HEIGHT)
  return {
    titleBar: { x: 0, y: 0, width: content.width, height: HEADER_HEIGHT },
    rail: { x: 0, y: HEADER_HEIGHT, width: railWidth, height: web.height },
    web: { ...web, x: railWidth, width: Math.max(0, web.width - railWidth) },
    chat,
    chatVisible: visible,
  }
}

const USAGE_CARD = { minWidth: 120, maxWidth: 480, minHeight: 60, maxHeight: 480 }
const CARD_GAP = 6
/** The card's page is larger than the card by this margin. */
const CARD_SHADOW = 14

/** Puts the usage card right of its gauge, inside the window and never over the title bar. */
export function placeUsageCard(
  size: { width: unknown; height: unknown },
  anchor: Rectangle,
  rail: { x: number; y: number },
  content: { width: number; height: number },
): Rectangle {
  const within = (value: unknown, min: number, max: number) => {
    const number = Math.round(Number(value))
    return Math.min(max, Math.max(min, Number.isNaN(number) ? 0 : number))
  }
  const width = within(size.width, USAGE_CARD.minWidth, USAGE_CARD.maxWidth)
  const height = within(size.height, USAGE_CARD.minHeight, USAGE_CARD.maxHeight)
  const right = rail.x + Math.round(anchor.x + anchor.width)
  const bottom = rail.y + Math.round(anchor.y + anchor.height)
  return {
    x: Math.min(right + CARD_GAP, Math.max(0, content.width - width)),
    y: Math.max(HEADER_HEIGHT, Math.min(bottom - height + CARD_SHADOW, content.height - height)),
    width,
    height,
  }
}
