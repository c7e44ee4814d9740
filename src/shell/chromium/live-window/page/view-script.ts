// Injected into every page that the live window shows, in an isolated world. A picture of a page lacks what the browser
// adds to it: the mouse cursor, tooltips, the caret position for the IME, drop-down lists, date pickers and the context
// menu. This script reports them to the live window.
import type { Picker, Place, ViewReport } from '../protocol.js'

declare const __liveWindow: (report: string) => void
const sendReport = (report: ViewReport) => __liveWindow(JSON.stringify(report))

const TEXT_TYPES = new Set(['text', 'search', 'url', 'tel', 'email', 'password', 'number'])
const PICKED_TYPES = new Set(['date', 'time', 'datetime-local', 'month', 'week', 'color'])
/** The width of the icon at the end of a date field that opens its calendar. */
const CALENDAR_SIGN = 30

type TextField = HTMLInputElement | HTMLTextAreaElement
/**
 * Covers the inputs in which text is typed. Checkboxes, buttons and the picked types have no text
 * caret to report.
 */
const isTextField = (element: Element | null): element is TextField =>
  element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && TEXT_TYPES.has(element.type))

/** The position of this frame in the page; null in a cross-origin frame. */
function frameOffset(): { x: number; y: number } | null {
  // Walks up to the top window and adds the position of each frame element in its parent. A frame
  // at (100, 50) inside a frame at (20, 10) gives (120, 60). A parent of another origin hides
  // frameElement, so the sum can't be completed and the result is null.
  let [x, y] = [0, 0]
  for (let scope: Window = window; scope !== scope.top; scope = scope.parent) {
    const box = scope.frameElement?.getBoundingClientRect()
    if (!box) return null
    x += box.x
    y += box.y
  }
  return { x, y }
}

/**
 * Converts a box from this frame's viewport to the whole page. An unknown offset makes the place
 * null, too, instead of a wrong position.
 */
function placeOf({ x, y, width, height }: Place): Place | null {
  const offset = frameOffset()
  return offset && { x: x + offset.x, y: y + offset.y, width, height }
}

// --- mouse cursor and tooltips

let pointer = ''
/**
 * The latest mouse position that is not reported yet. While it is set, an animation frame is
 * already requested.
 */
let pointed: { element: Element; x: number; y: number } | null = null

function isOverText(element: Element, x: number, y: number) {
  // The caret position is the nearest one, even when the point lies beside the text. So the boxes
  // of the text's lines are compared with the point as well.
  const node = document.caretPositionFromPoint(x, y)?.offsetNode
  if (!(node instanceof Text) || node.parentElement !== element) return false
  const range = document.createRange()
  range.selectNodeContents(node)
  return [...range.getClientRects()].some((box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom)
}

function cursorOver(element: Element, x: number, y: number) {
  const style = getComputedStyle(element)
  // After an image comes the keyword to fall back on.
  const cursor = style.cursor.split(',').at(-1)?.trim() ?? 'auto'
  // The computed style keeps "auto" as it is, so the browser's own choice between an arrow and a
  // text cursor has to be repeated below.
  if (cursor !== 'auto') return cursor
  if (isTextField(element) || (element as HTMLElement).isContentEditable) return 'text'
  return style.userSelect !== 'none' && isOverText(element, x, y) ? 'text' : 'default'
}

addEventListener(
  'mousemove',
  (event) => {
    // The first entry is the innermost element, also inside an open shadow root, where
    // event.target would name only the host.
    const element = event.composedPath()[0]
    if (!(element instanceof Element)) return
    // Many moves within one frame lead to a single report, which uses the last position.
    if (!pointed) requestAnimationFrame(reportPointer)
    pointed = { element, x: event.clientX, y: event.clientY }
  },
  { capture: true, passive: true },
)

function reportPointer() {
  if (!pointed) return
  const { element, x, y } = pointed
  // Cleared first, so that the next move requests a frame again.
  pointed = null
  const report: ViewReport = {
    about: 'pointer',
    cursor: cursorOver(element, x, y),
    title: element.closest('[title]')?.getAttribute('title') ?? '',
  }
  const text = JSON.stringify(report)
  // Moves that change neither cursor nor tooltip send nothing.
  if (text === pointer) return
  pointer = text
  sendReport(report)
}

// --- caret position

/** An estimate, since form fields don't expose their caret position. It places the IME's candidate window. */
function caretInField(field: TextField): Place {
  const box = field.getBoundingClientRect()
  const style = getComputedStyle(field)
  const number = (value: string) => Number.parseFloat(value) || 0
  const pen = new OffscreenCanvas(1, 1).getContext('2d')
  // Types such as email and number have a null selectionEnd; the caret is then assumed at the end
  // of the value.
  const before = field.value.slice(0, field.selectionEnd ?? field.value.length)
  // A line height of "normal" parses to 0 here and is replaced by 1.3 times the font size: 16px
  // gives 20.8px.
  const lineHeight = number(style.lineHeight) || number(style.fontSize) * 1.3
  const left = box.left + number(style.borderLeftWidth) + number(style.paddingLeft)
  const top = box.top + number(style.borderTopWidth) + number(style.paddingTop)
  const room = box.right - number(style.borderRightWidth) - number(style.paddingRight) - left
  // The dots of a password are not as wide as its characters, so measuring the value would
  // mislead. The start of the field is used.
  if (!pen || field.type === 'password') return { x: left, y: top, width: 1, height: lineHeight }
  pen.font = style.font
  const widths = before.split('\n').map((line) => pen.measureText(line).width)
  const last = widths.pop() ?? 0
  if (field instanceof HTMLInputElement) {
    // Text that is wider than the field scrolls, and the caret never goes beyond the right inner
    // edge.
    return { x: Math.min(left + last - field.scrollLeft, left + room), y: top, width: 1, height: box.bottom - top }
  }
  // Counts the wrapped lines above the caret; an empty line counts as one. With a room of 100, an
  // earlier line of 250 takes 3 lines and a last line of 130 adds 1, so the caret is 4 lines down,
  // at x = left + 30.
  const lines = widths.reduce((sum, width) => sum + Math.max(1, Math.ceil(width / room)), Math.floor(last / room))
  return { x: left + (last % room), y: top + lines * lineHeight - field.scrollTop, width: 1, height: lineHeight }
}

type Caret = Extract<ViewReport, { about: 'caret' }>

function readCaret(): Caret {
  let active = document.activeElement
  // For a focus inside a shadow root, the document names only the host. The loop goes down to the
  // element that really has it.
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement
  const report = (element: Element, place: Place): Caret => ({
    about: 'caret',
    place: placeOf(place),
    field: placeOf(element.getBoundingClientRect()),
    color: getComputedStyle(element).color,
  })
  if (isTextField(active)) return report(active, caretInField(active))
  if (!(active instanceof HTMLElement) || !active.isContentEditable) {
    return { about: 'caret', place: null, field: null, color: '' }
  }
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  // A collapsed selection can have no boxes, as in an empty editable element. The element's own
  // box then stands in for the caret.
  return report(active, range?.getClientRects()[0] ?? active.getBoundingClientRect())
}

let caret = ''
let isCaretReportScheduled = false
function scheduleCaretReport() {
  if (isCaretReportScheduled) return
  isCaretReportScheduled = true
  // One action can fire several of the events below; they share one report, read when the frame is
  // drawn.
  requestAnimationFrame(() => {
    isCaretReportScheduled = false
    // The embedded frame with the focus reports its own caret.
    if (document.activeElement instanceof HTMLIFrameElement) return
    const report = readCaret()
    const text = JSON.stringify(report)
    if (text === caret) return
    caret = text
    sendReport(report)
  })
}
for (const type of ['focusin', 'focusout', 'input', 'scroll', 'resize']) {
  // Scroll events of inner elements don't bubble, so only the capture phase sees them here.
  addEventListener(type, scheduleCaretReport, { capture: true, passive: true })
}
document.addEventListener('selectionchange', scheduleCaretReport)

// --- drop-down lists and date pickers

let pickerCount = 0
/**
 * The picker that may still be answered. Opening another replaces it, so a late answer with the
 * older id is ignored.
 */
let picked: { id: number; field: HTMLSelectElement | HTMLInputElement } | null = null

function pickerOf(field: HTMLSelectElement | HTMLInputElement): Picker {
  if (field instanceof HTMLInputElement) {
    const { type, value, min, max, step } = field
    return { kind: 'value', type, value, min, max, step }
  }
  const groups: Extract<Picker, { kind: 'select' }>['groups'] = []
  let group: Element | null | undefined
  for (const option of field.options) {
    const parent = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : null
    // The initial undefined differs from null, so the first option always opens a group. An option
    // without a group, one in X and another without a group give three groups labelled null, X and
    // null, which keeps the order of the options.
    if (group !== parent) groups.push({ label: parent?.label ?? null, options: [] })
    group = parent
    groups.at(-1)?.options.push({
      label: option.label,
      disabled: option.disabled || parent?.disabled === true || option.hidden === true,
    })
  }
  // The index counts through all groups in order, not within one, and is -1 when nothing is
  // selected.
  return { kind: 'select', groups, selected: field.selectedIndex }
}

function openPicker(event: Event, field: HTMLSelectElement | HTMLInputElement) {
  // Keeps the browser's own picker closed. On a mousedown this also stops the focus from moving,
  // so the field is focused explicitly.
  event.preventDefault()
  field.focus({ preventScroll: true })
  picked = { id: ++pickerCount, field }
  sendReport({
    about: 'picker',
    id: pickerCount,
    place: placeOf(field.getBoundingClientRect()),
    picker: pickerOf(field),
  })
}

const listUnder = (event: Event) => {
  const [target] = event.composedPath()
  const field = target instanceof Element ? target.closest('select') : null
  // Lists with several visible rows are part of the page's picture and need no picker.
  if (!field || field.disabled || field.multiple || field.size > 1) return null
  // The page draws such a list itself.
  return getComputedStyle(field).appearance === 'base-select' ? null : field
}
const valueUnder = (event: Event) => {
  const [target] = event.composedPath()
  if (!(target instanceof HTMLInputElement) || !PICKED_TYPES.has(target.type)) return null
  return target.disabled || target.readOnly ? null : target
}

addEventListener(
  'mousedown',
  (event) => {
    // Events dispatched by the page's scripts are not trusted and open nothing.
    const list = event.button === 0 && event.isTrusted ? listUnder(event) : null
    if (list) openPicker(event, list)
  },
  true,
)
addEventListener(
  'click',
  (event) => {
    const field = event.isTrusted ? valueUnder(event) : null
    if (!field) return
    const onSign = event.clientX > field.getBoundingClientRect().right - CALENDAR_SIGN
    // In a field whose right edge is at 300, only clicks beyond 270 open the calendar; others
    // reach the text of the date. A click made with the keyboard has a detail of 0 and no
    // meaningful position, so it opens only color fields.
    if (field.type === 'color' || (onSign && event.detail > 0)) openPicker(event, field)
  },
  true,
)
addEventListener(
  'keydown',
  (event) => {
    if (!event.isTrusted || event.ctrlKey || event.metaKey) return
    const opens = event.key === 'F4' || (event.altKey && (event.key === 'ArrowDown' || event.key === 'ArrowUp'))
    // The space bar opens lists only; F4 and Alt with an arrow key open both kinds.
    const list = opens || (event.key === ' ' && !event.altKey) ? listUnder(event) : null
    const field = opens ? valueUnder(event) : null
    if (list ?? field) openPicker(event, (list ?? field) as HTMLSelectElement)
  },
  true,
)

/**
 * The value is an option index for a list and a string for the other fields.
 */
function answerPicker(id: number, value: number | string) {
  if (picked?.id !== id) return
  const { field } = picked
  // Cleared before the events below run the page's listeners, so each picker is answered at most
  // once.
  picked = null
  if (field instanceof HTMLSelectElement) {
    // Choosing the current option again fires no events.
    if (field.selectedIndex === value) return
    field.selectedIndex = value as number
  } else {
    if (field.value === value) return
    field.value = value as string
  }
  // Setting a value from a script fires no events, so the page would miss the choice. As with a
  // user's choice, input comes before change, and only input leaves a shadow root.
  for (const type of ['input', 'change'])
    field.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
}

// --- context menu

addEventListener(
  'contextmenu',
  (event) => {
    // Read now, because the path is empty once the event has been dispatched.
    const [target] = event.composedPath()
    // After all listeners: a page with its own context menu has prevented the default.
    setTimeout(() => {
      if (event.defaultPrevented) return
      const isEditable = target instanceof Element && (isTextField(target) || (target as HTMLElement).isContentEditable)
      const field = isTextField(target as Element) ? (target as TextField) : null
      // Text selected inside a field is not part of the document's selection. Fields without
      // selection offsets give an empty string.
      const selectionText = field
        ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
        : String(getSelection())
      const hasSelection = selectionText !== ''
      const editFlags = {
        canUndo: document.queryCommandEnabled('undo'),
        canRedo: document.queryCommandEnabled('redo'),
        canCut: isEditable && hasSelection,
        canCopy: hasSelection,
        canPaste: isEditable,
        canSelectAll: true,
      }
      sendReport({ about: 'menu', params: { isEditable, selectionText, editFlags } })
    })
  },
  true,
)

// --- pasted files: Chromium's clipboard can't hold them

/** `holder` is a file field that contains the files. Returns true if the page handled the paste. */
function pasteFiles(holder: HTMLInputElement, text: string, html: string) {
  const clipboardData = new DataTransfer()
  for (const file of holder.files ?? []) clipboardData.items.add(file)
  if (text) clipboardData.setData('text/plain', text)
  if (html) clipboardData.setData('text/html', html)
  const target = document.activeElement ?? document.body
  const options = { clipboardData, bubbles: true, cancelable: true, composed: true }
  // dispatchEvent returns false when a listener has prevented the default, which is how a page
  // shows that it took the paste.
  return !target.dispatchEvent(new ClipboardEvent('paste', options))
}

// --- focus in another view: in a native window the system would send these events

let lastFocused: Element | null = null

function blurPage() {
  lastFocused = document.activeElement ?? document.body
  if (lastFocused instanceof HTMLElement) lastFocused.blur()
  // Blurring an element doesn't fire blur on the window, so pages that listen there get the event
  // from here.
  dispatchEvent(new FocusEvent('blur'))
}

function restoreFocus() {
  const field = lastFocused
  lastFocused = null
  // Makes this harmless on every mousedown: it acts only once after each blurPage.
  if (!field) return
  dispatchEvent(new FocusEvent('focus'))
  // If the page has focused something else meanwhile, that focus is kept.
  const free = document.activeElement === null || document.activeElement === document.body
  if (free && field instanceof HTMLElement) field.focus({ preventScroll: true })
}
// Runs before the click itself moves the focus.
addEventListener('mousedown', restoreFocus, true)

// Puts the functions on the global object, where code evaluated in this script's world can call
// them by name.
Object.assign(globalThis, { answerPicker, pasteFiles, blurPage, restoreFocus })
