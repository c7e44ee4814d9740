/*
 * Publishes a driver object on window through which an agent outside the page can read a form, set
 * its fields and run its named actions. Those requests go through execute, which hands them to
 * perform and turns the outcome or the thrown error into a result object. The state variable is
 * shared by perform, close and the stop button: its phase goes from idle to driving, then to done
 * or error. The offer lasts until the signal aborts.
 */
import { el } from './element.js'
import { notify } from './parts.js'

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

interface DrivenForm {
  screenId: string
  /** The offer ends with it. */
  signal: AbortSignal
  fields: Record<string, Control>
  /** Nothing that sends or saves belongs here: that stays with the user. */
  actions: Record<string, { description: string; run(): Promise<unknown> }>
}

interface Action {
  actionId: string
  kind: string
  fieldId?: string
  value?: unknown
  id?: string
}

const labelOf = (control: Control) => control.ariaLabel ?? control.labels?.[0]?.textContent ?? control.name

function describe([id, control]: [string, Control]) {
  const field = { id, label: labelOf(control) }
  if (!(control instanceof HTMLSelectElement)) return { ...field, type: 'text', maxLength: control.maxLength }
  return {
    ...field,
    type: 'choice',
    options: Object.fromEntries([...control.options].map((one) => [one.value, one.text])),
  }
}

function fill(control: Control, value: unknown) {
  if (typeof value !== 'string' && typeof value !== 'number') throw new Error('글자나 숫자로 주세요.')
  // A number is compared and stored as text, so 5 matches an option whose value is "5".
  const text = String(value)
  if (control instanceof HTMLSelectElement) {
    // A select given a value that no option has would end up with nothing selected, so such a
    // value is refused before it is assigned.
    if (![...control.options].some((option) => option.value === text)) throw new Error('고를 수 없는 값이에요.')
  } else if (text.length > control.maxLength) throw new Error(`${control.maxLength}자까지 쓸 수 있어요.`)
  control.value = text
  // Assigning value from script fires no event, so input is dispatched by hand for code that
  // listens to typing.
  control.dispatchEvent(new Event('input', { bubbles: true }))
  control.scrollIntoView({ block: 'nearest' })
  control.animate({ backgroundColor: 'var(--primary-soft)', offset: 0 }, 1200)
  // Read back because an input may clean up what it is given: a date input turns text that is no
  // date into an empty value.
  return control.value
}

/** Lets the desktop app's agent fill a form, under a bar with which the user can stop it. */
export function offerFormToAgent({ screenId, signal, fields, actions }: DrivenForm) {
  // An already aborted signal fires no further abort event, so a driver offered now would never be
  // removed.
  if (!('wrenfieldDesktop' in window) || signal.aborted) return
  let state = { phase: 'idle', abortRequested: false }
  const status = el('span', {})
  const stop = el('button', { class: 'button', 'data-agent-gate': 'stop', click: () => close('error') }, '중단')
  const bar = el('div', { class: 'driving', role: 'status' }, status, stop)

  function close(phase: 'done' | 'error') {
    // The object is replaced, not changed, so a state the agent fetched earlier keeps its old
    // phase.
    state = { phase, abortRequested: phase === 'error' }
    bar.remove()
  }

  function fieldOf(id = '') {
    if (!Object.hasOwn(fields, id)) throw new Error(`없는 필드예요: ${id}`)
    return fields[id]!
  }

  async function perform({ kind, fieldId, value, id = '' }: Action) {
    // Reads answer before the state changes, so they neither show the bar nor count as driving.
    if (kind === 'read') {
      if (fieldId) return fieldOf(fieldId).value
      return Object.fromEntries(Object.entries(fields).map(([name, control]) => [name, control.value]))
    }
    state = { phase: 'driving', abortRequested: false }
    status.textContent = '에이전트가 폼을 채우고 있어요'
    if (!bar.isConnected) document.body.append(bar)
    if (kind === 'set_field') return fill(fieldOf(fieldId), value)
    // Whatever is neither read nor set_field is looked up as an action. Checking own keys keeps
    // inherited names such as toString out.
    if (!Object.hasOwn(actions, id)) throw new Error(`없는 액션이에요: ${id}`)
    const outcome = await actions[id]!.run()
    // Stop may have been pressed during the await. It does not interrupt run, it only turns the
    // result into an error.
    if (state.abortRequested) throw new Error('사용자가 중단했어요.')
    return outcome
  }

  const driver = {
    screenId,
    manifest: () => ({
      fields: Object.entries(fields).map(describe),
      actions: Object.entries(actions).map(([id, { description }]) => ({ id, description })),
    }),
    state: () => state,
    // A failure resolves with ok false and the message instead of rejecting.
    execute: (action: Action) =>
      perform(action).then(
        (value) => ({ actionId: action.actionId, ok: true, value }),
        (error: Error) => ({ actionId: action.actionId, ok: false, error: error.message }),
      ),
    end(summary: string) {
      close('done')
      notify(summary)
    },
  }
  Object.assign(window, { __WF_POSSESSION__: driver })
  signal.addEventListener('abort', () => {
    bar.remove()
    Reflect.deleteProperty(window, '__WF_POSSESSION__')
  })
}
