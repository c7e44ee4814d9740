/*
 * Finds, judges and clicks elements from within a page, and tells the driver about focus,
 * scrolling, check boxes and uploads. A text can't reach this module once it runs in the page, so
 * shared helpers are spliced into the bodies that use them. For a click, domClick first runs
 * CLICKABLE_ANCESTOR on the element, then DOM_CLICK_SELF on what that has returned. ARM_UPLOAD and
 * READ_UPLOAD share a property of the page's window, so arming has to come first.
 */
import { FROM_MIDDLE, PARENT, PRESS, SQUEEZED } from '../../../tools/page-input.js'

/**
 * Functions that run inside pages, with an element as `this`. They are texts, so that no build step can change them.
 * A result with `error` is a refusal, which may have a `message`. The marker comments identify them in protocol traces.
 */

const ELEMENT_AT = `const elementAt = (doc, x, y) => {
    let hit = doc.elementFromPoint(x, y)
    while (hit?.shadowRoot) {
      const inner = hit.shadowRoot.elementFromPoint(x, y)
      if (!inner || inner === hit) break
      hit = inner
    }
    return hit
  }`

/**
 * Takes null or a text node too, and answers false for them. An element under `display: none` has
 * a box of 0 by 0 and fails as well. Opacity and scroll position don't count: a transparent box of
 * 1 by 1 far below the viewport is shown.
 */
const SHOWN = `const isShown = (node) => {
    if (node?.nodeType !== 1) return false
    const { width, height } = node.getBoundingClientRect()
    return width > 0 && height > 0 && getComputedStyle(node).visibility !== 'hidden'
  }`

/**
 * Brings SHOWN along, so a body that splices this must not splice SHOWN again: a constant declared
 * twice is a syntax error. The computed cursor is inherited, so hasPointer also holds for a plain
 * span inside a clickable card, which makes it a weaker sign than isClickable. A missing tabindex
 * parses to NaN and fails `>= 0`, as -1 does. lineOf starts with the node itself and stops at 8
 * entries, so it reaches the seventh ancestor at most.
 */
const TARGETS = `${PARENT}
  ${SHOWN}
  ${SQUEEZED}
  const isUsable = (node) => isShown(node) && !node.disabled && node.getAttribute('aria-disabled') !== 'true' &&
    getComputedStyle(node).pointerEvents !== 'none' && !isSqueezed(node)
  const isClickable = (node) => isUsable(node) && (
    node.matches('a[href], button, input, select, textarea, summary, label, [onclick]') ||
    /^(button|link|menuitem|option|tab|switch|checkbox|radio)$/i.test(node.getAttribute('role') ?? '') ||
    Number.parseInt(node.getAttribute('tabindex'), 10) >= 0)
  const hasPointer = (node) => isUsable(node) && getComputedStyle(node).cursor === 'pointer'
  const lineOf = (node) => {
    const line = []
    for (; node && line.length < 8; node = parentOf(node)) line.push(node)
    return line
  }`

/**
 * The backslash is doubled because a template literal would swallow a single one. Null becomes an
 * empty text, and a line break with its indentation becomes one space, so the wrapping of the
 * markup doesn't affect a comparison.
 */
const NORMALISE = `const normalise = (text) => String(text ?? '').replace(/\\s+/g, ' ').trim()`

/**
 * What ACTION_STATE gives for an element it can judge. Otherwise its result has `error` instead of
 * these fields.
 */
export interface ActionState {
  /**
   * Present for a file input alone. Other elements get `actionable: true` in its place.
   */
  file?: true
  multiple?: boolean
  /**
   * False also under `pointer-events: none`, where a press would go through the element.
   */
  visible: boolean
  /** Something else would get a click. */
  obscured: boolean
  /** The mouse is down on it. */
  pressed: boolean
  /**
   * Covers a control in a disabled fieldset through `:disabled`. `aria-disabled` doesn't count
   * here, though DOM_CLICK_SELF refuses it.
   */
  disabled: boolean
  /**
   * False for elements without such a property, like a button.
   */
  readOnly: boolean
  /** Where to press it, in the viewport of its own frame. */
  x: number
  /**
   * The middle of the first line that has a size, plus the shift: top 200, height 30 and no shift
   * give 215. Scrolling afterwards makes it stale.
   */
  y: number
}

/** For slotted text the hit is its host, not the element of the shadow tree that displays it. */
export const ACTION_STATE = `function () {
  ${TARGETS}
  ${ELEMENT_AT}
  if (!this.isConnected) return { error: 'stale_ref' }
  if (typeof this.getBoundingClientRect !== 'function') return { error: 'element_unavailable', reason: 'unsupported' }
  const list = this.localName === 'option' && this.closest('select')
  if (list && list.getBoundingClientRect().width <= 1) return { error: 'element_not_visible' }
  if (list && !list.multiple && list.size < 2) {
    const value = JSON.stringify(this.value)
    return { error: 'option_unsupported', message: '목록의 항목은 누를 수 없어요. 목록의 ref에 select 동작을 value ' + value + '로 쓰세요.' }
  }
  // The middle of a link that is broken into lines may lie between them.
  const line = [...this.getClientRects()].find(({ width, height }) => width && height)
  const { left, top, width, height } = line ?? this.getBoundingClientRect()
  const shift = (${FROM_MIDDLE}).call(this)
  const [x, y] = [left + width / 2 + shift.x, top + height / 2 + shift.y]
  const style = getComputedStyle(this)
  const hit = elementAt(this.ownerDocument, x, y)
  const isUnseen = /^(checkbox|radio)$/.test(this.type) && (width <= 1 || style.opacity === '0')
  const drawn = isUnseen && !this.labels?.length && this.nextElementSibling
  // A switch may be drawn over its checkbox: in the label of both, or right after one that nobody sees. A link is none.
  const link = isUnseen && hit?.closest('a[href], button')
  let owner = link && !link.contains(this) ? null : hit
  while (owner && owner !== this && owner !== drawn && owner.control !== this) owner = parentOf(owner)
  const state = {
    // Editors of code take the keys in a text area that nobody sees.
    visible: isShown(this) && style.pointerEvents !== 'none' && (this.localName === 'textarea' || !isSqueezed(this)),
    disabled: this.disabled === true || this.matches(':disabled'),
    readOnly: this.readOnly === true,
    // In a page without a doctype, a bare ":active" only finds links. Once a person moves the mouse, nothing is active.
    pressed: [this, drawn].some((one) => one && one.matches(':is(:active)')) || !document.querySelector(':root:is(:active)'),
    obscured: !owner && !(hit && hit === this.getRootNode().host && this.querySelector('slot')),
    x,
    y,
  }
  return this.type === 'file' ? { file: true, multiple: this.multiple, ...state } : { actionable: true, ...state }
}`

/**
 * An expression, not a function: the outer parentheses make the braces an object instead of a
 * block. A visible page without focus gets only the focus emulation from keepRendering, a hidden
 * one the screencast too.
 */
export const ACTIVITY = `({ visible: document.visibilityState === 'visible', focused: document.hasFocus() })`

/**
 * Many pages fill the window and scroll in a box: then the one in the middle is meant. Tables draw their next rows one
 * or two frames later.
 */
export const SCROLL = `function (top) {
  ${PARENT}
  ${ELEMENT_AT}
  // An old page without a doctype may have none.
  const page = document.scrollingElement
  const scrolls = (node) => node.scrollHeight > node.clientHeight && /auto|scroll/.test(getComputedStyle(node).overflowY)
  let box = page && page.scrollHeight > page.clientHeight ? null : elementAt(document, innerWidth / 2, innerHeight / 2)
  while (box && !scrolls(box)) box = parentOf(box)
  ;(box ?? window).scrollBy({ top, behavior: 'instant' })
  return new Promise((drawn) => {
    requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(drawn)))
    setTimeout(drawn, 1500)
  })
}`

/**
 * The document names only the host of a focused shadow tree, so the loop descends through open
 * roots to the real element. With nothing focused the answer is 'other'.
 */
export const FOCUS_KIND = `(() => {
  let active = document.activeElement
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement
  return active?.matches('iframe, frame') ? 'frame' : active?.type === 'file' ? 'file' : 'other'
})()`

/** A styled checkbox or radio button hides its input and takes clicks on its label. */
export const CLICKABLE_ANCESTOR = `function () { /* __wfClickable */
  ${TARGETS}
  const isStyled = /^(checkbox|radio)$/.test(this.type) && !this.disabled &&
    (!isShown(this) || isSqueezed(this) || getComputedStyle(this).pointerEvents === 'none')
  const label = isStyled && [...(this.labels ?? [])].find(isUsable)
  if (label) return label
  const own = this.nodeType === 1 ? this : (parentOf(this) ?? this)
  return lineOf(this).find((node) => isClickable(node) || hasPointer(node)) ?? own
}`

/**
 * Disabled is tested before isUsable, which is false for such elements too and would report them
 * as not visible. SVG elements have no `click()`, so they get a dispatched event with the fields
 * from `press`. Text and address are read after the click and show what the page's handlers have
 * made of them. An SVG link's `href` is an object and is returned as an empty text.
 */
export const DOM_CLICK_SELF = `function () { /* __wfDomClick */
  ${TARGETS}
  ${NORMALISE}
  ${PRESS}
  if (!this.isConnected) return { ok: false, code: 'stale_ref' }
  if (this.disabled || this.matches(':disabled, [aria-disabled=true]')) return { ok: false, code: 'element_disabled' }
  if (!isUsable(this)) return { ok: false, code: 'element_not_visible' }
  this.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  const fields = press(this)
  if (this instanceof HTMLElement) this.click()
  else this.dispatchEvent(new MouseEvent('click', fields))
  return {
    ok: true,
    tag: this.tagName.toLowerCase(),
    text: normalise(this.innerText || this.textContent).slice(0, 120),
    href: typeof this.href === 'string' ? this.href : '',
  }
}`

/**
 * The selector lets in controls that `tabindex=-1` takes out of the tab order: they can still hold
 * the focus.
 */
export const KEYBOARDABLE = `function () {
  return this.isContentEditable || this.tabIndex >= 0 || this.matches('a, button, input, select, textarea, summary')
}`

/**
 * Asks the element's own root, because inside a shadow tree the document would name only the host.
 * `contains` includes the element itself.
 */
export const FOCUSED = 'function () { return this.contains(this.getRootNode().activeElement) }'

/**
 * Every ancestor of a match may contain the text too, so the deepest come first, and a target
 * around one already taken is dropped: a button "Save" wins over the clickable card that holds it.
 * Equality passes from a match to its target. `nth` counts from 0. Given "Save as", then "Save" in
 * the document, the needle "Save" finds "Save" first; with `nth` 1 the two orders name different
 * elements, so the result is null rather than a guess.
 */
export const FIND_BY_TEXT = `function (text, exact, selector, nth) { /* __wfFindText */
  ${TARGETS}
  ${NORMALISE}
  const needle = normalise(text)
  const depthOf = (node) => (node ? 1 + depthOf(node.parentElement) : 0)
  const textOf = (node) => node.innerText || node.textContent || (node.matches('input[type=submit], input[type=button], input[type=reset]') && node.value)
  const equal = new Set()
  const matches = [...document.querySelectorAll(selector || 'body *')].slice(0, 15000).filter((node) => {
    if (!isShown(node)) return false
    const shown = normalise(textOf(node) || '')
    if (shown === needle) equal.add(node)
    return exact ? shown === needle : shown.includes(needle)
  })
  const taken = []
  for (const match of matches.sort((one, other) => depthOf(other) - depthOf(one))) {
    const line = lineOf(match)
    const target = line.find(isClickable) ?? line.find(hasPointer)
    if (equal.has(match)) equal.add(target)
    if (target && !taken.some((other) => target.contains(other))) taken.push(target)
  }
  taken.sort((one, other) => (one.compareDocumentPosition(other) & 4 ? -1 : 1))
  // Those that read just the text come first. A number may count these, or all: the element must be the same.
  const found = taken.toSorted((one, other) => equal.has(other) - equal.has(one))
  return !nth || found[nth] === taken[nth] ? found[nth ?? 0] : null
}`

/** The first visible match, else the first. */
export const FIND_BY_SELECTOR = `function (selector, most) {
  ${SHOWN}
  const found = [...document.querySelectorAll(selector)].slice(0, most)
  return found.find(isShown) ?? found[0] ?? null
}`

/**
 * Judges the first match alone, unlike FIND_BY_SELECTOR. No match counts as not shown.
 */
export const SELECTOR_SHOWN = `function (selector) {
  ${SHOWN}
  return isShown(document.querySelector(selector))
}`

/**
 * Compares the rendered text as it is: case and spacing must agree, since nothing is normalised
 * here.
 */
export const TEXT_SHOWN = 'function (text) { return document.body?.innerText.includes(text) }'

/** A condition may also be a promise or a function. */
export const IS_MET = `async function (condition) {
  const value = await condition
  return Boolean(typeof value === 'function' ? await value() : value)
}`

export interface CheckState {
  checkable: boolean
  /**
   * A mixed `aria-checked` counts as false.
   */
  checked: boolean
  connected: boolean
}

/**
 * An element with the role of a switch needs `aria-checked` to be checkable: without it there is
 * no state to compare. Radio buttons report `checked` but aren't checkable by their type.
 */
export const CHECKED = `function () {
  return {
    checkable: /^checkbox$/i.test(this.type) || (/^(checkbox|switch)$/i.test(this.role) && this.ariaChecked !== null),
    checked: typeof this.checked === 'boolean' ? this.checked : this.ariaChecked === 'true',
    connected: this.isConnected !== false,
  }
}`

/** Many file fields lie unseen over their text or button. */
export const FILE_OVER = `function () {
  ${ELEMENT_AT}
  const { left, top, width, height } = this.getBoundingClientRect()
  const hit = elementAt(this.ownerDocument, left + width / 2, top + height / 2)
  return hit?.type === 'file' && this.type !== 'file' ? hit : null
}`

/** Counts the files before the page's own handler can empty the input, also in a shadow tree or outside the document. */
export const ARM_UPLOAD = `function () {
  const root = this.getRootNode()
  const count = (event) => {
    if (event.target !== this) return
    window.__wfUploaded = this.files?.length ?? 0
    root.removeEventListener('change', count, true)
  }
  window.__wfUploaded = undefined
  root.addEventListener('change', count, true)
}`

/**
 * `seen` stays undefined when no change event came. With `seen` 2 and `files` 0, the page has
 * received two files and emptied the input.
 */
export const READ_UPLOAD = `function () {
  const seen = window.__wfUploaded
  delete window.__wfUploaded
  return { seen, files: this.files?.length ?? 0 }
}`

/** On an iframe: converts a point of its viewport to the document that contains it. */
export const OWNER = `function (x, y) {
  ${ELEMENT_AT}
  if (!this.isConnected) return { error: 'stale_ref' }
  const style = getComputedStyle(this)
  if (x < 0 || y < 0 || x > this.clientWidth || y > this.clientHeight || style.transform !== 'none') {
    return { error: 'element_unavailable' }
  }
  const box = this.getBoundingClientRect()
  const left = box.left + this.clientLeft + Number.parseFloat(style.paddingLeft) + x
  const top = box.top + this.clientTop + Number.parseFloat(style.paddingTop) + y
  return { ok: elementAt(this.ownerDocument, left, top) === this, x: left, y: top }
}`

/**
 * The limit is in bytes of UTF-8, not characters: "é" with its quotes is 3 characters but 4 bytes.
 * A cycle or a BigInt makes `stringify` throw, which gives the same empty object as a text that is
 * too long.
 */
export const SERIALISE = `function (most) {
  try {
    const text = JSON.stringify(this)
    return new TextEncoder().encode(text).length <= most ? { text } : {}
  } catch {
    return {}
  }
}`

/** The expression that calls one of these functions with values. */
export const invocation = (declaration: string, ...values: unknown[]) =>
  `(${declaration})(...${JSON.stringify(values)})`
