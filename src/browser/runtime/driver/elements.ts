import { isStill } from '../../../tools/ax-tree.js'
import type { Point } from '../../../tools/page-input.js'
import { IS_OTHER, ROWS_WORLD } from '../../../tools/rows.js'
import type { PageCommand, Remote } from './command.js'
import { isolatedWorld } from './frames.js'
import { mouseClick } from './input.js'
import { ACTION_STATE, type ActionState, OWNER } from './page-functions.js'
import type { BrowserRef } from './refs.js'
import { hasCode, refusal, unlessEnded } from './refusals.js'
import type { Observe } from './snapshot.js'

/** How long an action waits for its element to become usable, and the interval of its checks. */
const ACTION_WAIT_MS = 1_200
const ACTION_POLL_MS = 50

export type PageElement = Remote & { item: BrowserRef }

/** What the steps of one action share. */
export interface ActionContext {
  command: PageCommand
  observe: Observe
}

/** Reads only this one node again: it must still have the role and the name that the agent saw. */
async function liveElement(command: PageCommand, ref: string): Promise<PageElement> {
  const item = command.page.refs.get(ref)
  if (!item) throw refusal('stale_ref')
  const { backendNodeId, frame } = item
  const read = await command
    .send('Accessibility.getPartialAXTree', { backendNodeId, fetchRelatives: false }, frame.sessionId)
    .catch(unlessEnded)
  if (!isStill(item, read?.nodes[0]) || !command.page.refs.get(ref)) throw refusal('stale_ref')
  return { ...(await command.resolve(backendNodeId, frame.sessionId)), item }
}

/**
 * Pages often replace elements: falls back to the only one with the same role and name at the same address. One of several
 * is never replaced: after the button of one entry has gone, the only one left belongs to another entry.
 */
async function recoverElement({ command, observe }: ActionContext, ref: string) {
  const identity = command.page.refs.identityOf(ref)
  if (!identity || identity.isIframe || identity.hasTwin || identity.url !== command.page.info().url)
    throw refusal('stale_ref')
  const snapshot = await observe(command).catch(unlessEnded)
  const [match, another] =
    snapshot?.items.filter(
      ({ frame, role, name }) => frame === undefined && role === identity.role && name === identity.name,
    ) ?? []
  if (another) throw refusal('element_ambiguous')
  if (!match?.ref || identity.hasTwin) throw refusal(snapshot?.dialog ? 'dialog_open' : 'stale_ref')
  return liveElement(command, match.ref)
}

export const resolveElement = (action: ActionContext, ref: string) =>
  liveElement(action.command, ref).catch((error: unknown) => {
    if (!hasCode(error, 'stale_ref')) throw error
    return recoverElement(action, ref)
  })

/** Whether the control's row holds another entry by now. */
async function isOther(command: PageCommand, element: PageElement, step = element.objectId) {
  const { sessionId, contextId } = await isolatedWorld(command, element.item.frame, ROWS_WORLD)
  const control = await command.resolve(element.item.backendNodeId, sessionId, contextId)
  return command.call<boolean>(control, IS_OTHER, step)
}

export async function actionState(command: PageCommand, element: PageElement) {
  if (await isOther(command, element)) throw refusal('stale_ref')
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

export async function waitForActionable({ command }: ActionContext, element: PageElement, needs?: Needs) {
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
  let isStale = false
  await mouseClick(command, point, async () => {
    const now = await command.call<ActionState>(element, ACTION_STATE)
    const end = now.visible ? await topPoint(command, element, now) : point
    // The press leaves a field, which may filter the list. As a step of its own, it may change the texts around, as tabs do.
    // Released outside the page, the mouse clicks nothing there.
    isStale = await isOther(command, element, `${element.objectId} pressed`)
    return isStale ? { x: -1, y: -1 } : end
  })
  if (isStale) throw refusal('stale_ref')
}
