import { el, setText } from '../shared/elements.js'
import { type IconName, icon } from '../shared/icons.js'
import { isComposing } from '../shared/keyboard.js'
import { whileBusy } from '../shared/while-busy.js'

/** The basic controls of the setup page. All text is inserted as text, never as markup. */

export type Tone = 'ok' | 'warn' | 'danger'
type RowTone = Tone | 'spin' | 'muted'
type Child = Node | string | false | null | undefined

export function group<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, ...children: Child[]) {
  const element = el(tag, className)
  element.append(...children.filter((child): child is Node | string => Boolean(child)))
  return element
}
export const buttons = (...children: Child[]) => group('div', 'buttons', ...children)
export const hint = (text: string) => el('p', 'hint', text)
export const pill = (text: string, tone: Tone | 'brand' | '' = '') => el('span', `pill ${tone}`, text)

/** A line for an error message; it takes no space while it is empty. */
export function messageLine() {
  const line = el('p', 'message')
  line.role = 'alert'
  return line
}

export function button(text: string, look: string, onClick: (pressed: HTMLButtonElement) => unknown) {
  const element = el('button', `button ${look}`, text)
  element.addEventListener('click', () => onClick(element))
  return element
}

/** A button that is disabled until its work is done. */
export const busyButton = (text: string, look: string, work: () => Promise<unknown>) =>
  button(text, look, (pressed) => whileBusy(pressed, work))

/**
 * Replaces an element's content. Keyboard focus that was inside stays there, so that Tab continues from this position.
 */
export function redraw(element: HTMLElement, ...children: Child[]): void {
  const before = document.activeElement
  const focused = element.contains(before)
  element.replaceChildren(...children.filter((child): child is Node | string => Boolean(child)))
  if (!focused) return
  element.tabIndex = -1
  const target = before instanceof HTMLElement && before.isConnected ? before : element
  target.focus({ preventScroll: true })
}

/** A text field in which Enter presses `submit`. */
export function field(
  placeholder: string,
  { type = 'text', name = placeholder, submit }: { type?: string; name?: string; submit?: HTMLButtonElement } = {},
) {
  const input = el('input')
  Object.assign(input, { type, placeholder, ariaLabel: name, autocomplete: 'off', spellcheck: false })
  input.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !isComposing(event)) submit?.click()
  })
  return input
}

const ROW_ICONS: Record<Exclude<RowTone, 'spin'>, IconName> = {
  ok: 'check',
  danger: 'close',
  warn: 'alert',
  muted: 'circle',
}

/** One step of a check: its icon, its title and its result. */
export function statusRow(title: string) {
  const element = el('div', 'status-row')
  element.role = 'status'
  const set = (tone: RowTone, text = '') =>
    element.replaceChildren(
      tone === 'spin'
        ? group('span', 'mark', el('span', 'spinner'))
        : group('span', `mark ${tone}`, icon(ROW_ICONS[tone])),
      el('b', null, title),
      el('span', 'sub', text),
    )
  set('muted')
  return { element, set }
}

export function banner(tone: Tone, title: string, detail?: string | null, code?: string | null) {
  const element = group(
    'div',
    `banner ${tone}`,
    el('b', null, title),
    detail && el('p', null, detail),
    code && el('code', null, code),
  )
  element.role = tone === 'danger' ? 'alert' : 'status'
  return element
}

/** A dot, a name and a status text on one line. */
export function statusLine<Tag extends 'div' | 'summary'>(tag: Tag, ...name: Child[]) {
  const dot = el('span', 'dot')
  const text = el('span', 'sub')
  return {
    element: group(tag, 'line', dot, group('span', 'name', ...name), text),
    set(tone: Tone | '', words: string) {
      dot.className = `dot ${tone}`
      setText(text, words)
    },
  }
}

/** Makes a button copy a text that is created on the click, and show the result for a moment. */
export function copyOnClick(element: HTMLButtonElement, getText: () => Promise<string | null>) {
  const label = element.textContent
  let timer: number | undefined
  element.addEventListener('click', async () => {
    let outcome = '복사했어요'
    try {
      const text = await getText()
      if (typeof text !== 'string') throw new Error('There is no text to copy')
      await navigator.clipboard.writeText(text)
    } catch (error) {
      console.warn('[setup] copy failed:', error)
      outcome = '복사 실패'
    }
    element.style.minWidth = `${element.offsetWidth}px`
    element.textContent = outcome
    clearTimeout(timer)
    timer = window.setTimeout(() => {
      element.textContent = label
    }, 1500)
  })
  return element
}
