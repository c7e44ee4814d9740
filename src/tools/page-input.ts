import { setTimeout as pause } from 'node:timers/promises'
import type { ShellWebContents } from '../shell/shell.js'
import type { KeyEvent } from './keys.js'

/**
 * How the agent uses a page, in the work browser and in the web app: as a person does, with the mouse and the keys. Pages
 * are built for that, and many lose what a script alone has put into a field. The functions written as texts run in the
 * page with an element as `this`. A result with `error` is a refusal.
 */

export interface Point {
  x: number
  y: number
}

export interface InputCommands {
  'Input.dispatchMouseEvent': Point & { type: 'mousePressed' | 'mouseReleased'; button: 'left'; clickCount: number }
  'Input.dispatchKeyEvent': KeyEvent | { type: 'keyUp' }
  'Input.insertText': { text: string }
}
export type SendInput = <Method extends keyof InputCommands>(
  method: Method,
  params: InputCommands[Method],
) => Promise<unknown>

const FILTER_MS = 600
const SAVE_MS = 1200
/** Long enough for a page to take, or to send, the value of the field that is left. */
const HOLD_MS = 100

/**
 * Many pages filter a list only a moment after one has typed, or chosen what to filter by. Until then a look reads the old
 * list, and an Enter chooses from it. So everything but filling in further fields awaits this.
 */
export interface TypedPage {
  webContents: ShellWebContents
  filtered: Promise<unknown>
  /**
   * Many pages save by themselves a moment after the last letter or click, or after the field is left. Awaited before the
   * page goes.
   */
  saved?: Promise<unknown>
  /** The field that was used last. Until a click or key of a person, or another document. */
  field?: FieldNode & {
    /**
     * The app has left it, to see what the page makes of its value, or as a turn ended. It gets the next key. Unknown after
     * a press, which leaves a field, unless it is a choice from its list, or a tool of its editor.
     */
    isLeft?: boolean
  }
}

export interface FieldNode {
  backendNodeId: number
  sessionId?: string
}

export function expectFilter(page: TypedPage) {
  page.filtered = pause(FILTER_MS)
  page.saved = pause(SAVE_MS)
}

export function notePress(page: TypedPage) {
  if (page.field) page.field = { ...page.field, isLeft: undefined }
  page.saved = pause(SAVE_MS)
}

/**
 * Releases the mouse where the element is by then: when the press leaves a field, the page may show a hint for that, and
 * move what is pressed. It may also take the field's value only a moment later, and needs it at the release.
 */
export async function pressMouse(
  page: TypedPage,
  send: SendInput,
  point: Point,
  clickCount: number,
  measure?: () => Promise<Point>,
) {
  const button = { button: 'left', clickCount } as const
  await send('Input.dispatchMouseEvent', { type: 'mousePressed', ...point, ...button })
  if (page.field?.isLeft === false) await pause(HOLD_MS)
  const { x, y } = (await measure?.().catch(() => point)) ?? point
  notePress(page)
  await send('Input.dispatchMouseEvent', { type: 'mouseReleased', x, y, ...button })
}

/**
 * Leaves the field that was used last, where no press does: many pages save it only then, others a moment after the typing.
 * The page's answer is not awaited, since one that hangs must be left as well. At a turn's end, a field in which a person has
 * gone on stays as it is, and an open list, from which she may have to choose.
 */
export async function leaveField(page: TypedPage, isTurnEnd = false) {
  const { field } = page
  if ((isTurnEnd ? !field || field.isLeft : !field && !page.saved) || page.webContents.isDestroyed()) return
  page.field = field?.isLeft === false ? { ...field, isLeft: true } : undefined
  if (page.field) page.saved = pause(SAVE_MS)
  // Of the main document: this leaves fields in frames and in web components, too.
  const unlessOpen = isTurnEnd ? "document.activeElement?.ariaExpanded === 'true' || " : ''
  const expression = `${unlessOpen}document.activeElement?.blur()`
  page.webContents.debugger.sendCommand('Runtime.evaluate', { expression }).catch(() => {})
  await pause(HOLD_MS)
}

/** The parent in the rendered tree: through slots and out of shadow roots. */
export const PARENT =
  'const parentOf = (node) => node.assignedSlot ?? node.parentElement ?? node.parentNode?.host ?? null'

/**
 * A box without a size hides what sticks out of it, such as the second heading that some tables keep for the widths of
 * their columns. It hides nothing that is placed relative to an element around it.
 */
export const SQUEEZED = `const isSqueezed = (node) => {
    let { position } = getComputedStyle(node)
    for (let box = parentOf(node); box && box.localName !== 'body' && position !== 'fixed'; box = parentOf(box)) {
      const style = getComputedStyle(box)
      if (position === 'absolute' && style.position === 'static') continue
      const { width, height } = box.getBoundingClientRect()
      if (!(width && height) && !/visible|^$/.test(style.overflow) && style.display !== 'contents') return true
      position = style.position
    }
    return false
  }`

/**
 * How far from its middle an element is pressed. An editor would choose a picture there, and replace it by what comes next:
 * a person presses the end of a line, here the last one in view.
 */
export const FROM_MIDDLE = `function () {
  if (!this.isContentEditable || this.parentElement?.isContentEditable) return { x: 0, y: 0 }
  const { left, top, width, height } = this.getBoundingClientRect()
  const middle = { x: left + width / 2, y: top + height / 2 }
  const hitAt = ({ x, y }) => this.getRootNode().elementFromPoint(x, y)
  const isText = (hit) => this.contains(hit) && hit.isContentEditable && !hit.matches('img, video, iframe')
  const hit = hitAt(middle)
  // What covers an editor may close at the press: the mouse would be released elsewhere, and select the text between.
  if (hit && (isText(hit) || !this.contains(hit))) return { x: 0, y: 0 }
  const text = new Range()
  text.selectNodeContents(this)
  const ends = [...text.getClientRects()].map(({ right, top, height }) => ({ x: right - 1, y: top + height / 2 }))
  const { x, y } = ends.findLast((end) => isText(hitAt(end))) ?? middle
  return { x: x - middle.x, y: y - middle.y }
}`

/**
 * For an element that the mouse cannot reach. In the order of a real press: first what is open elsewhere closes, and the
 * field before is left, unless the page prevents that. Some widgets empty a field that is left, unless the mouse is over
 * them.
 */
export const PRESS = `const press = (element) => {
    ${PARENT}
    const takesFocus = (node) => {
      node.focus?.({ preventScroll: true })
      return node.getRootNode().activeElement === node
    }
    const { left, top, width, height } = element.getBoundingClientRect()
    const fields = {
      bubbles: true, cancelable: true, composed: true, clientX: left + width / 2, clientY: top + height / 2,
      button: 0, pointerId: 1, pointerType: 'mouse', isPrimary: true,
    }
    for (const type of ['pointerover', 'mouseover', 'pointerdown', 'mousedown', 'pointerup', 'mouseup']) {
      const isAllowed = element.dispatchEvent(new (type.startsWith('pointer') ? PointerEvent : MouseEvent)(type, fields))
      if (type !== 'mousedown' || !isAllowed) continue
      let node = element
      while (node && !takesFocus(node)) node = parentOf(node)
      if (!node) document.activeElement?.blur()
    }
    return fields
  }`
