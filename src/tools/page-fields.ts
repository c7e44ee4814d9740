import { changeText, IS_FORMATTED, PASTE, SELECT_TEXT, typeLines, typeText } from './formatted-text.js'
import { keyEvents, SELECT_ALL, signEvents } from './keys.js'
import { NEXT_TASK_SCRIPT, TURN_SCRIPT } from './next-task.js'
import {
  expectFilter,
  type FieldNode,
  type InputCommands,
  PARENT,
  PRESS,
  type SendInput,
  SQUEEZED,
  type TypedPage,
} from './page-input.js'

/** What a page driver offers of one field. */
export interface UsedField {
  page: TypedPage
  /** Runs a function of the page on the field. Rejects when that refuses. */
  call<Value>(declaration: string, ...values: unknown[]): Promise<Value>
  send: SendInput
  node: FieldNode
  /** Called before each change. May reject, to stop it. */
  willChange(): unknown
}

const HAS_FOCUS = `const hasFocus = (element) => element.contains(element.getRootNode().activeElement)`

const ENTER = `${HAS_FOCUS}
  ${PRESS}
  const enter = (field) => {
    if (hasFocus(field)) return
    press(field)
    field.focus({ preventScroll: true })
  }`

export const LOCKED = '잠긴 칸이라 값을 넣을 수 없어요.'
export const UNTYPED = '값을 넣지 못했어요.'

export interface FieldKind {
  /**
   * A value is set in fields that ignore typed text, or take it only piece by piece. A press on something else may lead to
   * a field, as on a label or a table's cell, but not on a button.
   */
  takes: 'text' | 'value' | 'press' | 'nothing'
  hasFocus: boolean
  /** An editor of texts, not of code. */
  isEditor: boolean
  /** One with pictures, links or the like, which isn't pressed. */
  isFormatted: boolean
}

export const FIELD_KIND = `function () {
  ${HAS_FOCUS}
  ${IS_FORMATTED}
  const element = this.nodeType === 1 ? this : this.parentElement
  const isLocked = element.matches(':disabled') || element.readOnly
  const isValue = /^(date|datetime-local|time|month|week|range|color|number)$/.test(element.type)
  const buttons = 'a[href], button:not([role=combobox]), select, [role=button], [role=link], [role=checkbox], [role=radio], ' +
    ['button', 'submit', 'reset', 'image', 'checkbox', 'radio', 'file'].map((type) => 'input[type=' + type + ']')
  const takes = !isLocked && isValue ? 'value'
    : element.matches(':read-write') ? 'text'
    : (element.closest('label')?.control ?? element).closest(buttons) ? 'nothing' : 'press'
  // The body of a frame is its active element also while the focus is elsewhere.
  const isFocused = element.ownerDocument.hasFocus() && hasFocus(element)
  const isEditor = takes === 'text' && element.isContentEditable && !element.matches('[autocapitalize=off], [role=spinbutton]')
  return { takes, hasFocus: isFocused, isEditor, isFormatted: isEditor && isFormatted(element) }
}`

/**
 * Selects what a field holds, or puts the caret behind it: the press has left it in the middle. In an editor that had the
 * focus already, a caret behind the text stays, and with it the bold type that was chosen for the next letters.
 */
const PLACE_CARET = `async function (text, clear, hadFocus) {
  ${PARENT}
  ${SQUEEZED}
  ${ENTER}
  ${SELECT_TEXT}
  // A press in the middle of an editor may choose a picture. One in a frame seems to have the focus already.
  if (this.isContentEditable) this.focus({ preventScroll: true })
  // Some pages put another field in its place when it is entered.
  await ${NEXT_TASK_SCRIPT}
  // A calendar lies over it.
  enter(this)
  if (!hasFocus(this)) return { error: 'element_unavailable', message: '${UNTYPED}' }
  const before = this.value
  const most = /^(text|search|tel|url|email|password|textarea)$/.test(this.type) ? this.maxLength : -1
  if (most >= 0 && text.length + (clear ? 0 : before.length) > most) {
    return { error: 'invalid_value', message: '이 칸에는 ' + most + '자까지만 쓸 수 있어요.' }
  }
  const selection = this.ownerDocument.getSelection()
  const isAtEnd = () => {
    const rest = this.ownerDocument.createRange()
    rest.selectNodeContents(this)
    rest.setStart(selection.focusNode, selection.focusOffset)
    // In the last paragraph, with nothing behind it but the characters that editors hold a chosen type with.
    return rest.cloneContents().childElementCount <= 1 && !/[^\\s\\u200b\\ufeff]/.test(rest.toString())
  }
  if (!clear) {
    if (!this.isContentEditable || !hadFocus || !isAtEnd()) selection.modify('move', 'forward', 'documentboundary')
  } else if (typeof this.select === 'function') this.select()
  else {
    await selectText(this, [this, 0], [this, this.childNodes.length])
    // The page may have drawn the editor anew, and entered another field.
    if (!hasFocus(this)) return { error: 'element_unavailable', message: '${UNTYPED}' }
  }
  const isCell = !!this.closest('[role=grid], [role=treegrid]')
  const isCode = this.matches('textarea') && isSqueezed(this)
  return { before: isCode ? undefined : before, isCell, hasOneLine: this.matches('input, [role=spinbutton]'), isCode }
}`

/**
 * Replaces the value; without \`clear\`, that of a number field is continued. The interface's own setter bypasses the one
 * that a framework has defined on the element. A mask has defined one, too, and takes a value only through that. The
 * browser silently turns a wrong range into its middle, a wrong colour into black and a wrong date or number into nothing:
 * those are refused.
 */
const SET_VALUE = `function (wanted, clear) {
  ${ENTER}
  const text = (this.type === 'number' && !clear ? this.value : '') + wanted.trim()
  const refuse = (message) => ({ error: 'invalid_value', message })
  if (!text && ['range', 'color'].includes(this.type)) return refuse('이 칸은 비울 수 없어요.')
  if (this.type === 'range' && !/^-?\\d+(\\.\\d+)?$/.test(text)) {
    return refuse(JSON.stringify(wanted) + '은(는) 숫자가 아니에요. 예: 50')
  }
  enter(this)
  const { prototype } = [HTMLInputElement, HTMLTextAreaElement].find((kind) => this instanceof kind)
  const before = this.value
  Object.getOwnPropertyDescriptor(prototype, 'value').set.call(this, text)
  if (this.value !== text) this.value = text
  if (text && (!this.value || (this.type === 'color' && this.value !== text.toLowerCase()))) {
    this.value = before
    const examples = '숫자 1500, 날짜 2026-09-04, 일시 2026-09-04T13:00, 시간 13:00, 월 2026-09, 색 #0e7c6b'
    return refuse(JSON.stringify(wanted) + '은(는) 이 칸(' + this.type + ')이 받는 형식이 아니에요. 예: ' + examples)
  }
  // Some calendars read the text only when a key is released, and put another date in its place at the next Enter.
  this.dispatchEvent(new KeyboardEvent('keyup', { bubbles: true, composed: true }))
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true, composed: true }))
}`

/**
 * What a field shows once it is left: many pages correct a number or a date only then. Words are left by what comes next:
 * they may be a search, whose list would close, as would a table's cell.
 */
const READ_BACK = `async function (isTyped, isCode) {
  ${HAS_FOCUS}
  // Some tables keep the focus in a field outside the window, for the clipboard, until a cell is double-clicked.
  if (isTyped && this.getBoundingClientRect().right < 0) return { error: 'element_unavailable', message: '${UNTYPED}' }
  // Not the value that a mask has defined on the element.
  const shown = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(this), 'value')?.get.call(this)
  const isMoved = shown === '' || !hasFocus(this)
  const typed = this.value
  let told
  // Of a date, only the calendar closes.
  const stays = this.closest('[role=combobox]:not([aria-haspopup=dialog]), [aria-haspopup=listbox]:not([role]), ' +
    '.ui-autocomplete-input, [role=grid], [role=treegrid]')
  const mayBeLeft = typed !== undefined && !isCode && hasFocus(this) && !stays
  const isLeft = mayBeLeft && (!isTyped || this.matches('[aria-haspopup=dialog]') || /^(\\d|$)/.test(typed))
  // Some calendars show which date they have read only after a press elsewhere. That would close the list of a search.
  if (isLeft && isTyped && /^\\d{4}\\D+\\d/.test(typed)) {
    for (const type of ['mousedown', 'mouseup']) {
      this.parentNode.dispatchEvent(new MouseEvent(type, { bubbles: true, composed: true }))
    }
  }
  if (isLeft) this.blur()
  else if (mayBeLeft) {
    // Pages enable a button, or ask the next question, at a change. The browser reports it only as the field is left: not
    // once more, unless one types on, or a press or key has put another value in its place.
    const root = this.getRootNode()
    const skip = (event) => event.isTrusted && event.target === this && this.value === (told ?? this.value) && event.stopImmediatePropagation()
    root.addEventListener('change', skip, true)
    for (const type of ['pointerdown', 'keydown']) addEventListener(type, () => { told ??= this.value }, { capture: true, once: true })
    for (const type of ['input', 'blur']) this.addEventListener(type, () => root.removeEventListener('change', skip, true), { once: true })
    this.dispatchEvent(new Event('change', { bubbles: true, composed: true }))
  }
  // Code may load another page. After a key, the page itself does, and Enter may have sent the text of an editor.
  if (!isCode) addEventListener('keydown', ({ key }) => { if (key === 'Enter') told ??= '' }, true)
  if (!isLeft) addEventListener('beforeunload', () => told ?? this.blur())
  // Some pages drop a date a moment after its field is left.
  await ${TURN_SCRIPT}
  const value = this.value ?? this.innerText
  return { value, typed, isMoved, isLeft }
}`

/** Before a key. Since the field was left, something else may have taken the focus: a dialog around it returns that. */
export const REFOCUS = `function () {
  const { activeElement, body } = this.ownerDocument
  if (activeElement === body || activeElement?.contains(this)) this.focus({ preventScroll: true })
}`

/** A look shows only the beginning of a long text, unless its field has the focus. Written back, it would cost the rest. */
const CHECK_REST = `function (text) {
  const [full, copy] = [this.value ?? this.innerText, text].map((text) => text.replace(/\\s/g, ''))
  const end = copy.slice(-21, -1)
  if (end.length < 20 || !full.includes(end) || full.includes(end + '…')) return
  this.focus({ preventScroll: true })
  const message = '“…” 뒤의 글이 빠졌어요. 화면을 다시 읽으면 글이 전부 나와요. 그 글을 고쳐 쓰세요. 모두 새로 쓸 때만 먼저 빈 글로 비우세요.'
  return { error: 'invalid_value', message }
}`

/** Some editors hold an empty line open with a character that isn't seen. */
const bare = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\n]/gu, '')
    .replace(/\n+/g, '\n')
    .trim()
const digitsOf = (text: string) => text.replace(/\D/g, '').replace(/^0(?=\d$)/, '')
const amountOf = (text: string) => Number(text.replace(/[^\d.-]/g, ''))

/** Written in another way, such as 12,500원 for 12500. Telephone numbers and dates are no amounts. */
const isSameNumber = (value: string, text: string) =>
  digitsOf(value) === digitsOf(text) && !(amountOf(value) - amountOf(text))

const isSame = (value: string, text: string) =>
  isSameNumber(value, text) && (bare(value) === bare(text) || /^\d+$/.test(bare(text)))

/** What a field shows after it was filled in. */
export interface Kept {
  /** That of a field, or the text of an editor. */
  value: string
  /** The page has had the text, and may have moved it into a list, or on to the next field. */
  isTaken: boolean
  /** The page has made something else of what was typed. */
  isChanged: boolean
  /** Undefined for an editor. */
  before?: string
}

/**
 * Fills in a field that has been pressed. Words go in at once, as from an input method, after a key that opens the cells
 * of tables. A number goes key by key: masks and price fields count the keys. The parts of a time may take nothing but
 * keys, also for 오전 and 오후.
 */
export async function fillField(
  field: UsedField,
  { takes, hasFocus, isEditor, isFormatted }: FieldKind,
  text: string,
  clear = true,
): Promise<Kept> {
  const { page, call, send, node, willChange } = field
  const press = async (events: readonly InputCommands['Input.dispatchKeyEvent'][]) => {
    await Promise.all(events.map((event) => send('Input.dispatchKeyEvent', event)))
  }
  async function readBack(before?: string, isCode = false): Promise<Kept> {
    expectFilter(page)
    if (isCode) await press(SELECT_ALL)
    type Shown = { value: string; typed?: string; isMoved: boolean; isLeft: boolean }
    const { value, typed, isMoved, isLeft } = await call<Shown>(READ_BACK, takes === 'text', isCode)
    if (isCode) await press(keyEvents('ArrowRight'))
    page.field = { ...node, isLeft }
    const isTaken = text ? isMoved || (!!typed && isSameNumber(typed, text)) : !value
    const isKept =
      clear || before !== undefined ? isSame(value, (clear ? '' : before) + text) : bare(value).includes(bare(text))
    return { value, isTaken, before, isChanged: !isKept }
  }
  // With such signs, some editors hold an empty line open. \r would be a second line break.
  text = text.replace(/[\r\u200b\ufeff]/g, '')
  if (clear && text.endsWith('…')) await call(CHECK_REST, text)
  await willChange()
  if (takes === 'value') {
    await call(SET_VALUE, text, clear)
    return readBack('')
  }
  const isTypedOn = !clear && hasFocus && !text.includes('\n')
  if (/\S/.test(text) && !isTypedOn && (isFormatted || (isEditor && (clear || text.includes('\n'))))) {
    const whole = await changeText(field, text, !clear, isFormatted)
    if (whole === undefined) return readBack()
    text = whole
    clear = true
  }
  type Placed = Record<'isCell' | 'hasOneLine' | 'isCode', boolean> & { before?: string }
  const { before, isCell, hasOneLine, isCode } = await call<Placed>(PLACE_CARET, text, clear, hasFocus)
  if (isCode) await press([...SELECT_ALL, ...(clear ? [] : keyEvents('ArrowRight'))])
  if (!text) {
    // In an empty field it would remove the last of the choices in front of it. One in a table may stand for a full cell.
    if (clear && (before !== '' || isCell)) await press(keyEvents('Backspace'))
  } else if (before === undefined && !hasOneLine && text.includes('\n')) {
    const isPasted = /\S/.test(text) && (await call<boolean>(PASTE, text, clear))
    if (!isPasted && (!clear || text.includes('\v'))) await typeLines(field, text)
    else if (!isPasted) await send('Input.insertText', { text })
  } else {
    // A line break alone would submit the field's form.
    const line = hasOneLine ? text.replace(/\n+/g, ' ') : text
    const signs = before === undefined ? /[\w,./-]|\W{1,3}/gy : /[\d,./-]/gy
    const typed = (hasOneLine && line.match(signs)) || []
    await press(typed.flatMap(signEvents))
    const rest = line.slice(typed.join('').length)
    if (before === undefined && !isCode) await typeText(field, rest)
    else if (rest) {
      await press([{ ...signEvents(rest[0]!)[0], type: 'rawKeyDown' }])
      await send('Input.insertText', { text: rest })
      await press([{ type: 'keyUp' }])
    }
  }
  const shown = await readBack(before, isCode)
  if (before === undefined || !clear || shown.isTaken) return shown

  // Some masks take a value only as a whole, and only into an empty field.
  await willChange()
  await call(PLACE_CARET, '', true)
  await press(keyEvents('Backspace'))
  await call(SET_VALUE, text, true)
  return readBack(before)
}

/** `isReset`: the list holds another value than the chosen one. Of several choices, the others are named as well. */
export interface Chosen {
  value: string
  label: string
  isReset: boolean
}

/** Chooses an option of a list by its value, or by a text that only one has. `advice` is for a list made by a script. */
export const SELECT = `async function (wanted, advice) {
  if (!(this instanceof HTMLSelectElement)) return { error: 'element_unavailable', message: advice }
  // A widget that replaces a list hides it, and doesn't notice what is chosen there.
  if (this.offsetWidth <= 1 || getComputedStyle(this).pointerEvents === 'none') {
    return { error: 'element_not_visible', message: advice }
  }
  const options = [...this.options]
  const named = options.filter(({ text }) => text.trim() === wanted)
  const option = options.find(({ value }) => value === wanted) ?? named[0]
  if (!option) return { error: 'invalid_value', message: '그런 선택지가 없어요: ' + options.map(({ text }) => text.trim()).join(', ') }
  if (option.value !== wanted && named.length > 1) {
    const values = named.map(({ value }) => value).join(', ')
    return { error: 'invalid_value', message: '이름이 같은 선택지가 있어요. value로 고르세요: ' + values }
  }
  if (this.matches(':disabled') || option.matches(':disabled')) return { error: 'invalid_value', message: '${LOCKED}' }
  ${ENTER}
  enter(this)
  if (this.multiple) option.selected = true
  else Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value').set.call(this, option.value)
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true, composed: true }))
  // A page may refuse the choice, or carry it out at once and reset the list.
  await ${NEXT_TASK_SCRIPT}
  const chosen = [...this.selectedOptions]
  const names = chosen.map(({ text }) => text.trim()).join(', ')
  const isReset = !chosen.some(({ value }) => value === option.value)
  return { value: this.multiple ? names : this.value, label: isReset ? option.text.trim() : names, isReset }
}`

/** All that is chosen in a list of several choices after a click on one, which drops the others. */
export const CHOSEN = `function () {
  const list = this.closest?.('select[multiple]')
  return list ? [...list.selectedOptions].map(({ text }) => text.trim()).join(', ') : undefined
}`
