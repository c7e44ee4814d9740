// Runs beside every page that the live window shows, in a world of its own that the page can't see. A picture of a page
// lacks what the browser around it would add: the pointer's shape, tool tips, the place for typing, lists and calendars
// of fields, and the menu of the right mouse button. This tells the live window of them.
import type { Picker, Place, ViewReport } from '../protocol.js'

declare const __liveWindow: (report: string) => void
const tell = (report: ViewReport) => __liveWindow(JSON.stringify(report))

const TEXT_TYPES = new Set(['text', 'search', 'url', 'tel', 'email', 'password', 'number'])
const PICKED_TYPES = new Set(['date', 'time', 'datetime-local', 'month', 'week', 'color'])
/** The sign at the end of a date field that opens its calendar. */
const CALENDAR_SIGN = 30

type TextField = HTMLInputElement | HTMLTextAreaElement
const isTextField = (element: Element | null): element is TextField =>
  element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && TEXT_TYPES.has(element.type))

/** Where this frame stands in the whole page; null inside a frame of another site. */
function frameOffset(): { x: number; y: number } | null {
  let [x, y] = [0, 0]
  for (let scope: Window = window; scope !== scope.top; scope = scope.parent) {
    const box = scope.frameElement?.getBoundingClientRect()
    if (!box) return null
    x += box.x
    y += box.y
  }
  return { x, y }
}

function placeOf({ x, y, width, height }: Place): Place | null {
  const offset = frameOffset()
  return offset && { x: x + offset.x, y: y + offset.y, width, height }
}

// --- the pointer's shape and tool tips

let pointer = ''
let pointed: { element: Element; x: number; y: number } | null = null

function isOverText(element: Element, x: number, y: number) {
  const node = document.caretPositionFromPoint(x, y)?.offsetNode
  if (!(node instanceof Text) || node.parentElement !== element) return false
  const range = document.createRange()
  range.selectNodeContents(node)
  return [...range.getClientRects()].some((box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom)
}

function cursorOver(element: Element, x: number, y: number) {
  const style = getComputedStyle(element)
  // Of a picture with a name to fall back on, the name.
  const cursor = style.cursor.split(',').at(-1)?.trim() ?? 'auto'
  if (cursor !== 'auto') return cursor
  if (isTextField(element) || (element as HTMLElement).isContentEditable) return 'text'
  return style.userSelect !== 'none' && isOverText(element, x, y) ? 'text' : 'default'
}

addEventListener(
  'mousemove',
  (event) => {
    const element = event.composedPath()[0]
    if (!(element instanceof Element)) return
    if (!pointed) requestAnimationFrame(tellPointer)
    pointed = { element, x: event.clientX, y: event.clientY }
  },
  { capture: true, passive: true },
)

function tellPointer() {
  if (!pointed) return
  const { element, x, y } = pointed
  pointed = null
  const report: ViewReport = {
    about: 'pointer',
    cursor: cursorOver(element, x, y),
    title: element.closest('[title]')?.getAttribute('title') ?? '',
  }
  const text = JSON.stringify(report)
  if (text === pointer) return
  pointer = text
  tell(report)
}

// --- the place for typing

/** Near enough for the window in which the system offers words: fields don't tell where their caret stands. */
function caretInField(field: TextField): Place {
  const box = field.getBoundingClientRect()
  const style = getComputedStyle(field)
  const number = (value: string) => Number.parseFloat(value) || 0
  const pen = new OffscreenCanvas(1, 1).getContext('2d')
  const before = field.value.slice(0, field.selectionEnd ?? field.value.length)
  const lineHeight = number(style.lineHeight) || number(style.fontSize) * 1.3
  const left = box.left + number(style.borderLeftWidth) + number(style.paddingLeft)
  const top = box.top + number(style.borderTopWidth) + number(style.paddingTop)
  const room = box.right - number(style.borderRightWidth) - number(style.paddingRight) - left
  if (!pen || field.type === 'password') return { x: left, y: top, width: 1, height: lineHeight }
  pen.font = style.font
  const widths = before.split('\n').map((line) => pen.measureText(line).width)
  const last = widths.pop() ?? 0
  if (field instanceof HTMLInputElement) {
    return { x: Math.min(left + last - field.scrollLeft, left + room), y: top, width: 1, height: box.bottom - top }
  }
  const lines = widths.reduce((sum, width) => sum + Math.max(1, Math.ceil(width / room)), Math.floor(last / room))
  return { x: left + (last % room), y: top + lines * lineHeight - field.scrollTop, width: 1, height: lineHeight }
}

type Caret = Extract<ViewReport, { about: 'caret' }>

function readCaret(): Caret {
  let active = document.activeElement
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
  return report(active, range?.getClientRects()[0] ?? active.getBoundingClientRect())
}

let caret = ''
let caretAsked = false
function askForCaret() {
  if (caretAsked) return
  caretAsked = true
  requestAnimationFrame(() => {
    caretAsked = false
    // The frame inside that has the focus speaks for itself.
    if (document.activeElement instanceof HTMLIFrameElement) return
    const report = readCaret()
    const text = JSON.stringify(report)
    if (text === caret) return
    caret = text
    tell(report)
  })
}
for (const type of ['focusin', 'focusout', 'input', 'scroll', 'resize']) {
  addEventListener(type, askForCaret, { capture: true, passive: true })
}
document.addEventListener('selectionchange', askForCaret)

// --- lists and calendars of fields

let pickerCount = 0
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
    if (group !== parent) groups.push({ label: parent?.label ?? null, options: [] })
    group = parent
    groups.at(-1)?.options.push({
      label: option.label,
      disabled: option.disabled || parent?.disabled === true || option.hidden === true,
    })
  }
  return { kind: 'select', groups, selected: field.selectedIndex }
}

function openPicker(event: Event, field: HTMLSelectElement | HTMLInputElement) {
  event.preventDefault()
  field.focus({ preventScroll: true })
  picked = { id: ++pickerCount, field }
  tell({ about: 'picker', id: pickerCount, place: placeOf(field.getBoundingClientRect()), picker: pickerOf(field) })
}

const listUnder = (event: Event) => {
  const [target] = event.composedPath()
  const field = target instanceof Element ? target.closest('select') : null
  if (!field || field.disabled || field.multiple || field.size > 1) return null
  // Such a list is part of the page itself.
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
    if (field.type === 'color' || (onSign && event.detail > 0)) openPicker(event, field)
  },
  true,
)
addEventListener(
  'keydown',
  (event) => {
    if (!event.isTrusted || event.ctrlKey || event.metaKey) return
    const opens = event.key === 'F4' || (event.altKey && (event.key === 'ArrowDown' || event.key === 'ArrowUp'))
    const list = opens || (event.key === ' ' && !event.altKey) ? listUnder(event) : null
    const field = opens ? valueUnder(event) : null
    if (list ?? field) openPicker(event, (list ?? field) as HTMLSelectElement)
  },
  true,
)

function answerPicker(id: number, value: number | string) {
  if (picked?.id !== id) return
  const { field } = picked
  picked = null
  if (field instanceof HTMLSelectElement) {
    if (field.selectedIndex === value) return
    field.selectedIndex = value as number
  } else {
    if (field.value === value) return
    field.value = value as string
  }
  for (const type of ['input', 'change'])
    field.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
}

// --- the menu of the right mouse button

addEventListener(
  'contextmenu',
  (event) => {
    const [target] = event.composedPath()
    // Once all listeners have run, it shows whether the page has a menu of its own.
    setTimeout(() => {
      if (event.defaultPrevented) return
      const editable = target instanceof Element && (isTextField(target) || (target as HTMLElement).isContentEditable)
      const field = isTextField(target as Element) ? (target as TextField) : null
      const selection = field ? field.selectionStart !== field.selectionEnd : !getSelection()?.isCollapsed
      tell({ about: 'menu', editable, selection })
    })
  },
  true,
)

// --- files from the clipboard: Chromium takes them only by hand

/** `holder` is a file field that the app has filled. True when the page took what was pasted. */
function pasteFiles(holder: HTMLInputElement, text: string, html: string) {
  const clipboardData = new DataTransfer()
  for (const file of holder.files ?? []) clipboardData.items.add(file)
  if (text) clipboardData.setData('text/plain', text)
  if (html) clipboardData.setData('text/html', html)
  const target = document.activeElement ?? document.body
  const options = { clipboardData, bubbles: true, cancelable: true, composed: true }
  return !target.dispatchEvent(new ClipboardEvent('paste', options))
}

// --- the keyboard in another view: a page of its own window would learn that from the system

let left: Element | null = null

function leave() {
  left = document.activeElement ?? document.body
  if (left instanceof HTMLElement) left.blur()
  dispatchEvent(new FocusEvent('blur'))
}

function comeBack() {
  const field = left
  left = null
  if (!field) return
  dispatchEvent(new FocusEvent('focus'))
  const free = document.activeElement === null || document.activeElement === document.body
  if (free && field instanceof HTMLElement) field.focus({ preventScroll: true })
}
// Before the press itself moves the focus.
addEventListener('mousedown', comeBack, true)

// --- Tab from one view to the next: by itself the focus would circle inside the page

const mark = document.createElement('span')
mark.tabIndex = 0
Object.assign(mark.style, { position: 'fixed', top: '0', left: '0', outline: '0' })
let beforeMark: Element | null = null

function markEdge(edge: 'start' | 'end', focus: boolean) {
  beforeMark = focus ? null : document.activeElement
  document.documentElement[edge === 'start' ? 'prepend' : 'append'](mark)
  if (focus) mark.focus()
}

function removeMark() {
  const reached = document.activeElement === mark
  // So that the view has a place to come back to.
  if (reached && beforeMark instanceof HTMLElement) beforeMark.focus({ preventScroll: true })
  mark.remove()
  return reached
}

Object.assign(globalThis, { answerPicker, pasteFiles, leave, comeBack, markEdge, removeMark })
