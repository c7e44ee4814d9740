/*
 * Supplies the pieces that the pages share, from headings, tables and labelled fields to notices,
 * questions and the sending of forms. The builders return elements for the caller to place,
 * whereas notify writes into the #notice element and askFirst adds and removes its own dialog.
 * Forms rest on a contract: field ties a note to its control through aria-describedby, and submit
 * follows that tie to show the server's messages beside the controls, with the general message in
 * .form-problem.
 */
import { el, type IconName, icon } from './element.js'
import { RequestError } from './requests.js'

/**
 * Actions may be false, so a caller can pass a condition joined to an element with &&.
 */
export const heading = (title: string, text: string | Node, ...actions: (Node | false)[]) =>
  el(
    'header',
    { class: 'page-head' },
    el('div', {}, el('h1', {}, title), el('p', {}, text)),
    el('div', { class: 'actions' }, ...actions),
  )

export const card = (title: string, aside: Node | string | null, ...content: (Node | false)[]) =>
  el('section', { class: 'card' }, el('header', {}, el('h2', {}, title), aside), ...content)

export const pill = (text: string, tone: '' | 'ok' | 'warn' | 'brand' = '') =>
  el('span', { class: `pill ${tone}` }, text)

export const empty = (title: string, text: string, action?: Node) =>
  el('div', { class: 'empty' }, el('b', {}, title), el('p', {}, text), action)

export const linkButton = (href: string, text: string, name?: IconName, kind = '') =>
  el('a', { href, class: `button ${kind}` }, name && icon(name), text)

/** A few choices side by side, of which one holds. */
export function choices(
  name: string,
  label: string,
  options: [value: string, text: string][],
  chosen: string,
  onChoose: (value: string) => void,
) {
  // The pressed state is fixed when the buttons are built. A click only reports the value, so the
  // caller has to build the group again to show the new choice.
  const buttons = options.map(([value, text]) =>
    el(
      'button',
      {
        type: 'button',
        id: `${name}-${value}`,
        'aria-pressed': String(value === chosen),
        click: () => onChoose(value),
      },
      text,
    ),
  )
  return el('div', { class: 'choices', role: 'group', 'aria-label': label }, ...buttons)
}

/**
 * A period other than these three leaves every button unpressed.
 */
export const periods = (days: string, onChoose: (value: string) => void) =>
  choices(
    'days',
    '기간',
    [
      ['7', '7일'],
      ['30', '30일'],
      ['90', '90일'],
    ],
    days,
    onChoose,
  )

interface Column<Row> {
  name: string
  /**
   * Runs once for each row and must make a new node each time, since a node can be in only one
   * place.
   */
  value: (row: Row) => Node | string
  /** Numbers are right-aligned. */
  isNumber?: boolean
  /** Narrow windows leave the column out. */
  isExtra?: boolean
}

/** A table. With `link`, its rows are links: the first cell contains the link, and the whole row is clickable. */
export function table<Row>(label: string, columns: Column<Row>[], rows: Row[], link?: (row: Row) => string) {
  // Filtering drops the parts that are false or undefined, so a column with both flags gets
  // "number extra" and one with neither gets an empty class.
  const classOf = ({ isNumber, isExtra }: Column<Row>) =>
    [isNumber && 'number', isExtra && 'extra'].filter(Boolean).join(' ')
  const head = columns.map((column) => el('th', { scope: 'col', class: classOf(column) }, column.name))
  const body = rows.map((row) =>
    el(
      'tr',
      { class: link ? 'linked' : '' },
      ...columns.map((column, index) => {
        const value = column.value(row)
        return el('td', { class: classOf(column) }, link && index === 0 ? el('a', { href: link(row) }, value) : value)
      }),
    ),
  )
  return el(
    'div',
    { class: 'table', tabindex: 0, role: 'region', 'aria-label': label },
    el('table', {}, el('thead', {}, el('tr', {}, ...head)), el('tbody', {}, ...body)),
  )
}

/**
 * A maximum of 0 would leave the meter without a range, so it is at least 1 and 0 of 0 draws an
 * empty bar.
 */
export const share = (part: number, whole: number, label: string) =>
  el('meter', { min: 0, max: Math.max(1, whole), value: part, 'aria-label': label })

/** Names with a value and a bar that compares them. */
export function ranking(entries: { name: string; value: number; text: string; note?: string }[]) {
  // The largest value fills its bar: beside 300, an entry of 150 fills half. No entries give
  // -Infinity, which no line then uses.
  const most = Math.max(...entries.map(({ value }) => value))
  const lines = entries.map(({ name, value, text, note }) =>
    el(
      'li',
      {},
      el('span', {}, name),
      el('b', {}, text),
      share(value, most, `${name} ${text}`),
      el('small', {}, note ?? ''),
    ),
  )
  return el('ol', { class: 'ranking' }, ...lines)
}

/**
 * One timer for the whole module, as there is one notice line.
 */
let noticeTimer = 0
/** Shows a notification for a few seconds. */
export function notify(text: string, picture: IconName = 'check') {
  // createFrame puts this element on the page, so the frame must exist before the first notice.
  const notice = document.querySelector<HTMLElement>('#notice')!
  // Otherwise the timer of an earlier notice would hide this one too soon: a second notice after 3
  // seconds would vanish after 1.
  clearTimeout(noticeTimer)
  notice.replaceChildren(icon(picture), text)
  notice.classList.add('shown')
  noticeTimer = window.setTimeout(() => notice.classList.remove('shown'), 4000)
}

/** What a button does, with a notice when it fails. */
export const attempt = (action: () => Promise<void>) => () =>
  void action().catch((error: Error) => notify(error.message, 'alert'))

/** Asks before something is lost. The way back has the focus. */
export function askFirst(question: { title: string; text: string; yes: string; no: string }) {
  const dialog = el(
    'dialog',
    { class: 'question', 'aria-labelledby': 'question-title' },
    el('h2', { id: 'question-title' }, question.title),
    el('p', {}, question.text),
    el(
      'form',
      { method: 'dialog' },
      el('button', { class: 'button', value: 'yes' }, question.yes),
      el('button', { class: 'button primary', value: 'no', autofocus: true }, question.no),
    ),
  )
  // showModal throws for a dialog that is not in the document, so it is added first.
  document.body.append(dialog)
  dialog.showModal()
  return new Promise<boolean>((answer) => {
    // The form's dialog method closes the dialog and stores the pressed button's value in
    // returnValue. Escape closes it without a value, which counts as no. Removing the dialog keeps
    // its title id from occurring twice.
    dialog.addEventListener('close', () => {
      answer(dialog.returnValue === 'yes')
      dialog.remove()
    })
  })
}

export const askToLeave = () =>
  askFirst({
    title: '저장하지 않은 내용이 있어요',
    text: '이 페이지를 나가면 작성 중인 내용이 사라져요.',
    yes: '나가기',
    no: '계속 쓰기',
  })

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** A control with its label, a hint, and room for what is wrong with it. */
export function field(label: string, control: Control, hint = '', ...beside: Node[]) {
  // An id that the control already has is kept. Otherwise it comes from the name, so two fields
  // with the same name on a page would share an id.
  control.id ||= `field-${control.name}`
  control.setAttribute('aria-describedby', `${control.id}-note`)
  return el(
    'div',
    { class: 'field' },
    el('label', { for: control.id }, label),
    control,
    ...beside,
    el('p', { id: `${control.id}-note`, class: 'note', 'data-hint': hint }, hint),
  )
}

export const select = (name: string, options: [value: string, text: string][], chosen = '') =>
  el(
    'select',
    { name, id: `field-${name}` },
    ...options.map(([value, text]) => el('option', { value, selected: value === chosen }, text)),
  )

/**
 * Goes from each note to the control it describes, and from the control's name to the problem.
 * Controls without a problem are updated too, which clears old marks and brings their hints back.
 */
function showProblems(form: HTMLFormElement, fields: Record<string, string>) {
  for (const note of form.querySelectorAll<HTMLElement>('.note')) {
    const control = form.querySelector<Control>(`[aria-describedby="${note.id}"]`)!
    const problem = fields[control.name]
    note.textContent = problem ?? note.dataset.hint ?? ''
    control.toggleAttribute('data-wrong', problem !== undefined)
    control.ariaInvalid = String(problem !== undefined)
  }
  // The first wrong control in page order gets the focus.
  form.querySelector<Control>('[data-wrong]')?.focus()
}

/** Submits a form, ignoring repeated clicks, and shows each error next to its field. */
export async function submit(form: HTMLFormElement, send: () => Promise<void>) {
  // The busy mark is also the lock: it is set before the first await, so a second click finds it
  // and returns.
  if (form.ariaBusy === 'true') return
  // Each form given to submit needs such an element, or the next use of it throws.
  const problem = form.querySelector<HTMLElement>('.form-problem')!
  form.ariaBusy = 'true'
  problem.textContent = ''
  try {
    await send()
  } catch (error) {
    // Only errors of the request are shown in the form. Others go on to the caller, after the lock
    // has been released below.
    if (!(error instanceof RequestError)) throw error
    problem.textContent = error.message
    showProblems(form, error.fields)
  } finally {
    // Released after success as well, because a form such as the alert settings stays open and can
    // be sent again.
    form.ariaBusy = 'false'
  }
}
