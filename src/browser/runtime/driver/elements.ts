import { isStill } from '../../../tools/ax-tree.js'
import type { Point } from '../../../tools/page-input.js'
import { IS_OTHER, ROWS_WORLD } from '../../../tools/rows.js'
import type { PageCommand, Remote } from './command.js'
import { isolatedWorld } from './frames.js'
import { mouseClick } from './input.js'
import { ACTION_STATE, type ActionState, OWNER } from './page-functions.js'
import type { BrowserRef } from './refs.js'
import { hasCode, refusal, unlessEnded } from './refusals.js'

/** How long an action waits for its element to become usable, and the interval of its checks. */
const ACTION_WAIT_MS = 1_200
const ACTION_POLL_MS = 50

/** `control` is the same element in the world in which rows are compared. */
export type PageElement = Remote & { item: BrowserRef; control: Remote }

/**
 * The element must still have the role and the name that the agent saw. Pages often replace elements: then it is the only
 * one that has both now, if it was at the look. After the button of one entry has gone, the only one left is another's.
 */
export async function resolveElement(command: PageCommand, ref: string): Promise<PageElement> {
  const item = command.page.refs.get(ref)
  if (item?.url !== command.page.info().url) throw refusal('stale_ref')
  const { sessionId } = item.frame
  const world = await isolatedWorld(command, item.frame, ROWS_WORLD).catch(unlessEnded)
  // While another document loads, the page answers only once that has come.
  if (!world || !command.page.refs.get(ref)) throw refusal('stale_ref')
  let { backendNodeId } = item
  const read = await command
    .send('Accessibility.getPartialAXTree', { backendNodeId, fetchRelatives: false }, sessionId)
    .catch(unlessEnded)
  if (!isStill(item, read?.nodes[0])) {
    const root = await command.evalObject('document', world)
    const query = { objectId: root?.objectId, role: item.role }
    const alike = await command.send('Accessibility.queryAXTree', query, sessionId)
    const [match, another] = alike.nodes.filter((node) => isStill(item, node))
    if (!match?.backendDOMNodeId || item.hasTwin || item.isOld) throw refusal('stale_ref')
    if (another) throw refusal('element_ambiguous')
    backendNodeId = match.backendDOMNodeId
  }
  const control = await command.resolve(backendNodeId, sessionId, world.contextId)
  return { ...(await command.resolve(backendNodeId, sessionId)), item: { ...item, backendNodeId }, control }
}

/** The row of a control must hold the entry that the agent saw. */
export async function actionState(command: PageCommand, element: PageElement) {
  if (await command.call<boolean>(element.control, IS_OTHER)) throw refusal('stale_ref')
  return command.call<ActionState>(element, ACTION_STATE)
}

/** An element without a layout box cannot be scrolled to; the wait that follows reports the reason. */
export const scrollIntoView = (command: PageCommand, { objectId, sessionId }: Remote) =>
  command.send('DOM.scrollIntoViewIfNeeded', { objectId }, sessionId).catch(unlessEnded)

type Needs = { editable?: boolean; hit?: boolean }

/** The state of an element that is ready for the action; otherwise throws the reason. */
export async function requireActionable(command: PageCommand, element: PageElement, { editable, hit }: Needs = {}) {
  const state = await actionState(command, element)
  if (state.file) throw refusal('file_unsupported')
  if (state.disabled) throw refusal('element_disabled')
  if (editable && state.readOnly) throw refusal('element_readonly')
  if (!state.visible) throw refusal('element_not_visible')
  if (hit && state.obscured) throw refusal('element_obscured')
  return state
}

export async function waitForActionable(command: PageCommand, element: PageElement, needs?: Needs) {
  const deadline = Date.now() + ACTION_WAIT_MS
  for (;;) {
    try {
      return await requireActionable(command, element, needs)
    } catch (error) {
      const mayPass = hasCode(error, 'element_disabled', 'element_readonly', 'element_not_visible', 'element_obscured')
      if (!mayPass || Date.now() >= deadline) throw error
    }
    await command.sleep(ACTION_POLL_MS)
  }
}

/** Converts a point of the element's frame, through every surrounding iframe, to the main viewport. */
export async function topPoint(command: PageCommand, { item }: PageElement, { x, y }: Point) {
  let point = { x, y }
  for (const { backendNodeId, sessionId } of item.frame.owners) {
    const iframe = await command.resolve(backendNodeId, sessionId)
    const { ok, ...outer } = await command.call<Point & { ok: boolean }>(iframe, OWNER, point.x, point.y)
    if (!ok) throw refusal('element_unavailable')
    point = outer
  }
  return point
}

/** Clicks an element at its centre, which has been measured. */
export async function clickElement(command: PageCommand, element: PageElement, centre: Point) {
  const point = await topPoint(command, element, centre)
  let missed = ''
  await mouseClick(command, point, async () => {
    // The press leaves a field, which may filter the list, and a person may be scrolling it.
    const now = await command.call<ActionState>(element, ACTION_STATE)
    if (await command.call<boolean>(element.control, IS_OTHER, true)) missed = 'stale_ref'
    else if (now.visible && !now.pressed) missed = 'element_obscured'
    else return now.visible ? topPoint(command, element, now) : point
    // Released outside the page, the mouse clicks nothing there.
    return { x: -1, y: -1 }
  })
  if (missed) throw refusal(missed)
}
