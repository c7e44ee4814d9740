/*
 * Makes a text field for a day with a calendar that opens from a button beside it. The input's
 * text holds the chosen day, while `marked` is just the day the keyboard stands on. Opening, the
 * arrow keys and the month buttons all go through `draw`, which rebuilds the month around that
 * day; picking a day goes through `choose`, which writes the text and closes the calendar.
 */
import { dayOf, dayText, monthAround, parseDay, weekdayOf } from '../../data/calendar.js'
import { el, icon } from './element.js'
import { day } from './format.js'
import { field } from './parts.js'

const WEEKDAYS = ['일', '월', '화', '수', '목', '금', '토']
/**
 * Steps in days: up and down move by a week, which is one row of the calendar.
 */
const MOVES: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }

const today = () => dayOf(Date.now())
export const isDay = (text: string) => parseDay(text) !== null

/**
 * The id comes from the name, and `dateField` derives the calendar's id and anchor from it, so a
 * name may occur only once in a page.
 */
export const dateInput = (name: string, value: string) =>
  el('input', { name, id: `field-${name}`, value, maxlength: 10, autocomplete: 'off', placeholder: '2026-01-31' })

/** A day that can be typed, or picked from a calendar in the page. */
export function dateField(label: string, input: HTMLInputElement) {
  const calendar = el('div', { id: `${input.id}-calendar`, class: 'calendar', popover: 'auto' })
  const open = el(
    'button',
    { type: 'button', class: 'open-calendar', popovertarget: calendar.id, 'aria-label': `${label} 달력에서 고르기` },
    icon('calendar'),
  )
  // Ties the calendar's position to this button. Anchor names have to begin with two dashes.
  open.style.setProperty('anchor-name', `--${input.id}`)
  calendar.style.setProperty('position-anchor', `--${input.id}`)

  function choose(text: string) {
    input.value = text
    calendar.hidePopover()
    // Setting a value by script fires no events. These are sent by hand and bubble, so a listener
    // on the form hears a picked day like a typed one.
    input.dispatchEvent(new Event('input', { bubbles: true }))
    input.dispatchEvent(new Event('change', { bubbles: true }))
  }

  /** The day that the arrow keys start from. Its month is shown. */
  let marked = today()
  function draw(next: number) {
    marked = next
    const { first, last, month } = monthAround(marked)
    // Turning the month marks the first day of the new one.
    const turn = (months: number, name: 'back' | 'next', text: string) =>
      el(
        'button',
        { type: 'button', 'aria-label': text, click: () => draw(monthAround(marked, months).first) },
        icon(name),
      )
    // Days are plain consecutive numbers, so the length is the difference plus one, and the label
    // is the index plus one.
    const days = Array.from({ length: last - first + 1 }, (_, index) => {
      const text = dayText(first + index)
      const button = el(
        'button',
        {
          type: 'button',
          tabindex: first + index === marked ? 0 : -1,
          'aria-label': day(text),
          'aria-pressed': String(text === input.value),
          class: first + index === today() ? 'today' : '',
          click: () => choose(text),
        },
        index + 1,
      )
      // Only the first day needs a column; the others follow it. A weekday of 4 starts in column
      // 5, under the fifth name.
      if (index === 0) button.style.gridColumnStart = String(weekdayOf(first) + 1)
      return button
    })
    calendar.replaceChildren(
      el(
        'header',
        {},
        turn(-1, 'back', '지난달'),
        el('b', { 'aria-live': 'polite' }, `${dayText(first).slice(0, 4)}년 ${month}월`),
        turn(1, 'next', '다음 달'),
      ),
      el('div', {}, ...WEEKDAYS.map((name) => el('small', {}, name)), ...days),
    )
    // Rebuilding removed the focused button. Without focus on the new one, the next arrow key
    // would not reach the calendar.
    calendar.querySelector<HTMLElement>('[tabindex="0"]')?.focus()
  }

  calendar.addEventListener('toggle', (event) => {
    // Drawn once the calendar is open, because hidden elements can't take focus. Text that is no
    // day falls back to today.
    if ((event as ToggleEvent).newState === 'open') draw(parseDay(input.value) ?? today())
  })
  calendar.addEventListener('keydown', (event) => {
    const move = MOVES[event.key]
    if (!move) return
    event.preventDefault()
    // May run past the month's end: the number then belongs to a neighbouring month, and `draw`
    // shows that one.
    draw(marked + move)
  })
  return field(label, input, '', open, calendar)
}
