import { LOCKED, UNTYPED } from '../page-fields.js'
import { type Point, PRESS, SQUEEZED } from '../page-input.js'

// Source texts that run in the web app. A function receives its element as `this` and its arguments over the protocol.

export const CALLOUT_ID = 'wfd-agent-callout'

const LINE_OF = `const parentOf = (node) =>
    node.assignedSlot ?? node.parentElement ?? node.parentNode?.host ?? node.parentNode?.defaultView?.frameElement
  const lineOf = (node) => (node ? [node, ...lineOf(parentOf(node))] : [])`

/** How an element is about to be used: with the pointer or a value, with Enter, or with an arrow key or Backspace. */
export type Use = 'point' | 'enter' | 'edit'

/**
 * The elements that using this one can trigger: itself and, for a label, its control; with Enter also its form's submit
 * button and a menu's active item. Editing keys affect fields only, and arrow keys select a neighbouring radio button.
 */
export const REACHED_FN = `function (use) {
  ${LINE_OF}
  const around = (name) => lineOf(this).find((node) => node.localName === name)
  const root = this.getRootNode()
  const reached = [this, around('label')?.control]
  if (use === 'enter') {
    const form = this.form ?? around('form')
    const submit = form && [...form.getRootNode().querySelectorAll('button, input')]
      .find((control) => control.form === form && /^(submit|image)$/.test(control.type))
    reached.push(submit, root.getElementById(this.getAttribute('aria-activedescendant') ?? ''))
  } else if (use === 'edit') {
    const fields =
      'input, select, textarea, [role=slider], [role=spinbutton], [role=radio], [role=radiogroup], [role=listbox]'
    if (!this.matches(fields) && !this.isContentEditable) return []
    const radios = this.type === 'radio' && this.name ? [...root.querySelectorAll('input[type=radio i]')] : []
    const group = this.closest('[role=radiogroup]')
    reached.push(...radios.filter(({ name }) => name === this.name), ...(group?.querySelectorAll('[role=radio]') ?? []))
  }
  return [...new Set(reached.filter(Boolean))]
}`

/**
 * Describes an element and its ancestors. It follows slots, shadow hosts and same-origin frames to the top. An element
 * with several names gets an entry for each: a label for screen readers can differ from the words on the button.
 */
export const CHAIN_FN = `function () {
  ${LINE_OF}
  const isButton = (element) =>
    element.matches('button, input[type=submit i], input[type=button i], input[type=image i]')
  const namesOf = (element) => {
    const slotted = [...element.querySelectorAll('slot')].flatMap((slot) => slot.assignedNodes({ flatten: true }))
    const labels = (element.getAttribute('aria-labelledby') ?? '').split(' ').map((id) => element.getRootNode().getElementById?.(id))
    const names = [
      element.getAttribute('aria-label'),
      element.getAttribute('title'),
      [element.innerText ?? element.textContent, ...slotted.map((node) => node.textContent)].join(''),
      isButton(element) && element.value,
      labels.map((label) => label?.textContent).join(' '),
      element.alt ?? element.querySelector('img')?.alt,
    ]
    return [...new Set(names.map((name) => String(name || '').trim().slice(0, 80)).filter(Boolean))]
  }
  const describe = (node) => {
    if (node.nodeType !== 1) return [{}]
    const role = node.getAttribute('role') || (isButton(node) ? 'button' : node.localName === 'a' ? 'link' : node.localName)
    const marks = ['data-agent-gate', 'type', 'href'].filter((mark) => node.hasAttribute(mark))
    // Only where the gate reads it: the text of a large container is costly.
    const needsName = /^(button|menuitem)$/i.test(role) || node.hasAttribute('data-agent-gate')
    const [name = '', ...others] = needsName ? namesOf(node) : []
    const attributes = Object.fromEntries(marks.map((mark) => [mark, node.getAttribute(mark)]))
    return [{ role, name, attributes }, ...others.map((name) => ({ role, name }))]
  }
  return lineOf(this).flatMap(describe)
}`

/** Descends into open shadow roots and same-origin frames. Yields "frame" for a frame that is inaccessible. */
const innermost = (find: string, enterFrame = '') => `{
  let element = ${find.replace('ROOT', 'document')}
  while (element) {
    const isFrame = element.matches('iframe, frame, object, embed')
    const root = isFrame ? element.contentDocument : element.shadowRoot
    if (isFrame && !root) return 'frame'
    if (isFrame) { ${enterFrame} }
    const inner = root && ${find.replace('ROOT', 'root')}
    if (!inner || inner === element) break
    element = inner
  }
  return element
}`

const INTO_FRAME = `
  const box = element.getBoundingClientRect()
  const style = getComputedStyle(element)
  x = (x - box.left) * (element.offsetWidth / box.width) - element.clientLeft - parseFloat(style.paddingLeft)
  y = (y - box.top) * (element.offsetHeight / box.height) - element.clientTop - parseFloat(style.paddingTop)`

const ELEMENT_AT = `((x, y) => ${innermost('ROOT.elementFromPoint(x, y)', INTO_FRAME)})`

/** In viewport coordinates, like mouse events. */
export const elementAtScript = (x: number, y: number) => `${ELEMENT_AT}(${x}, ${y})`

/**
 * What lies over an element at a point, and would get its click: a fixed bar, a dialog or an open list. What belongs
 * to the element itself or its label is none, such as an invisible check box over its text. "moved" when it is no longer
 * there.
 */
export const COVER_FN = `function (x, y) {
  ${LINE_OF}
  const range = new Range()
  range.selectNode(this)
  const { left, right, top, bottom } = range.getBoundingClientRect()
  if (x < left || x > right || y < top || y > bottom) return 'moved'
  const [own, above] = [lineOf(this), lineOf(${ELEMENT_AT}(x, y))]
  const at = above.findIndex((node) => node === this || node.control === this)
  const isLink = (node) => node.matches('a[href], button')
  if (at >= 0) return above[at] !== this && above.slice(0, at).some(isLink) ? 'field' : null
  // A list is placed in the page, a dialog or a form, which holds other fields, too.
  const holdsOthers = (box, list) => box.localName === 'body' ||
    [...box.querySelectorAll('input, select, textarea, button')].some((field) => !own.includes(field) && !list.contains(field))
  for (const node of above.slice(0, above.findIndex((node) => own.includes(node)))) {
    const { position } = getComputedStyle(node)
    if (/fixed|sticky/.test(position) || node.matches('dialog, [popover]')) return 'layer'
    if (position !== 'absolute' || node.matches('a, button, input, label')) continue
    if (!own.includes(node.offsetParent) || holdsOthers(node.offsetParent, node)) return 'list'
  }
  // Some pages draw their fields over an open list.
  const choice = own.find(({ role }) => /^(option|menuitem)/.test(role))
  return choice && !above.includes(choice) ? 'field' : null
}`

/** For a choice that the mouse cannot reach. */
export const CHOOSE_FN = `function () {
  ${PRESS}
  const element = this.nodeType === 1 ? this : this.parentElement
  press(element)
  element.click()
}`

export const TO_MIDDLE_FN = `function () {
  const element = this.nodeType === 1 ? this : this.parentElement
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
}`

export const FOCUSED_SCRIPT = `(() => ${innermost('ROOT.activeElement')})()`

/** The element that receives inserted text. None after a click on a locked field, or on something that covers one. */
export const TYPED_INTO_SCRIPT = `((focused) => (focused?.matches?.(':read-only') ? null : focused))(${FOCUSED_SCRIPT})`

/** Why nothing could be typed into an element. */
export const UNTYPED_FN = `function () {
  return this.matches?.(':disabled') || this.readOnly ? '${LOCKED}' : '${UNTYPED}'
}`

export const CUSTOM_LIST = 'select 요소가 아니에요. 커스텀 드롭다운은 screen_click으로 여세요.'

/** Why a click on an element would do nothing. Empty when it can be clicked. */
export const UNCLICKABLE_FN = `function () {
  ${LINE_OF}
  ${SQUEEZED}
  const line = lineOf(this)
  const list = line.some(({ localName }) => localName === 'option') && line.find(({ localName }) => localName === 'select')
  if (list && (list.offsetWidth <= 1 || getComputedStyle(list).pointerEvents === 'none')) return '${CUSTOM_LIST}'
  if (list && !list.multiple && list.size <= 1) return '이 선택지는 목록의 ref로 screen_select를 불러 고르세요.'
  const isLocked = (node) => node?.matches?.(':disabled:not(fieldset)')
  if (line.some((node) => isLocked(node) || isLocked(node.control))) return '비활성 상태라 누를 수 없어요. 칸에 입력한 뒤라면 제목 같은 글을 한 번 누르고 다시 시도하세요.'
  if (!isSqueezed(line.find(({ nodeType }) => nodeType === 1))) return ''
  // Some lists have a second one without any size, for screen readers.
  return line.some(({ role }) => role === 'listbox')
    ? '화면에 보이지 않는 선택지예요. 목록에서 그 아래에 있는 같은 이름의 글자를 누르세요.'
    : '화면에 보이지 않는 요소예요. 같은 이름의 다른 요소를 누르세요.'
}`

export const REMOVE_CALLOUT_SCRIPT = `document.getElementById('${CALLOUT_ID}')?.remove()`

const CALLOUT_STYLE =
  'position:fixed;z-index:2147483001;box-sizing:border-box;width:max-content;max-width:280px;padding:8px 12px;' +
  'border-radius:8px;background:#1f2328;color:#fff;font-size:13px;line-height:1.45;word-break:keep-all;' +
  'overflow-wrap:anywhere;box-shadow:0 0 0 1px #ffffff40,0 4px 16px #0004;pointer-events:none'

/** A bubble below an element, which it follows; at the viewport's edges it moves left, or above the element. */
export const calloutScript = (note: string, box: Point & { height: number; centre: Point }) => `((note, box) => {
  ${REMOVE_CALLOUT_SCRIPT}
  const callout = Object.assign(document.createElement('div'), { id: '${CALLOUT_ID}', textContent: note })
  callout.style.cssText = '${CALLOUT_STYLE}'
  document.body.append(callout)
  const { offsetWidth, offsetHeight } = callout
  const below = box.y + box.height + 8
  const left = Math.min(box.x, document.documentElement.clientWidth - offsetWidth - 8)
  callout.style.left = Math.max(8, Math.round(left)) + 'px'
  callout.style.top = Math.max(8, Math.round(below + offsetHeight > innerHeight ? box.y - offsetHeight - 8 : below)) + 'px'

  const target = document.elementFromPoint(box.centre.x, box.centre.y)
  const start = target?.getBoundingClientRect()
  const follow = ({ type }) => {
    if (!target.isConnected) callout.remove()
    if (!callout.isConnected) return removeEventListener(type, follow, true)
    const { left, top } = target.getBoundingClientRect()
    callout.style.translate = (left - start.left) + 'px ' + (top - start.top) + 'px'
  }
  if (target) for (const type of ['scroll', 'resize']) addEventListener(type, follow, true)
})(${JSON.stringify(note)}, ${JSON.stringify(box)})`
