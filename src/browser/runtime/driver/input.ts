import { isKeyName, keyEvents } from '../../../tools/keys.js'
import { notePress, type Point, pressMouse } from '../../../tools/page-input.js'
import type { ClickTarget } from '../tab-driver.js'
import type { PageCommand, Remote } from './command.js'
import { MAIN_SESSION } from './frame.js'
import { ACTIVITY, CLICKABLE_ANCESTOR, DOM_CLICK_SELF } from './page-functions.js'
import { refusal } from './refusals.js'
import type { PageSession } from './session.js'

/**
 * A hidden page renders no frames: its dialogs never open or close, its tables don't scroll, and mouse input waits. Nor
 * does a page hear that its fields are entered and left while the user types elsewhere. So it renders with the focus from
 * the agent's first action until the turn ends. Not for each action alone: losing the focus in between would close what
 * the last one has opened.
 */
export async function keepRendering(command: PageCommand) {
  const activity = await command.read<{ visible: boolean; focused: boolean } | undefined>(ACTIVITY)
  if (!activity || (activity.visible && activity.focused)) return
  await command.send('Emulation.setFocusEmulationEnabled', { enabled: true })
  if (activity.visible) return
  command.page.rendersHidden = true
  // Nobody watching, it would draw one frame a second, and a list may take three to open. As no picture is acknowledged,
  // only the first few are sent.
  const smallest = { format: 'jpeg', quality: 1, maxWidth: 1, maxHeight: 1 }
  command.page.sendWithoutResult('Page.startScreencast', smallest, MAIN_SESSION)
  // Some pages request their data only when they are first drawn.
  await command.read('new Promise((drawn) => { requestAnimationFrame(drawn); setTimeout(drawn, 200) })')
}

export function stopRendering(page: PageSession) {
  page.rendersHidden = false
  page.sendWithoutResult('Page.stopScreencast', {}, MAIN_SESSION)
  page.sendWithoutResult('Emulation.setFocusEmulationEnabled', { enabled: false }, MAIN_SESSION)
}

/** Always on the main session: the browser routes the input into the right frame. */
export async function mouseClick(command: PageCommand, point: Point, measure?: () => Promise<Point>) {
  command.willChange()
  await pressMouse(command.page, command.send, point, 1, measure)
}

/** Moves the mouse to a point of the main viewport and clicks there. */
export async function clickPoint(command: PageCommand, { x, y }: Point) {
  const [width, height] = await command.read<[number, number]>('[innerWidth, innerHeight]')
  if (!(x >= 0 && x <= width && y >= 0 && y <= height)) throw refusal('invalid_arguments')
  command.willChange()
  await command.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })
  await mouseClick(command, { x, y })
  return { x, y }
}

/** Clicks the element, or its nearest clickable ancestor, with events dispatched in the page. */
export async function domClick(command: PageCommand, element: Remote): Promise<ClickTarget> {
  const ancestor = command.hold(await command.callOn(element, CLICKABLE_ANCESTOR, [], {}), element.sessionId)
  command.willChange()
  // Without a user gesture a page may open no window and no file chooser.
  const { value } = await command.callOn(ancestor ?? element, DOM_CLICK_SELF, [], {
    returnByValue: true,
    userGesture: true,
  })
  if (!value?.ok) throw refusal(value?.code ?? 'element_unavailable')
  notePress(command.page)
  return value
}

export async function pressKey(command: PageCommand, key: string, sessionId = MAIN_SESSION) {
  if (!isKeyName(key)) throw refusal('invalid_arguments')
  command.willChange()
  command.page.field = { backendNodeId: 0, isLeft: false }
  for (const event of keyEvents(key)) await command.send('Input.dispatchKeyEvent', event, sessionId)
}
