/*
 * Builds the buttons for three git actions and the form in which they take turns. A click chooses
 * the kind and puts its stored fields into the form; submitting reads them, calls the agent,
 * reports through showMessage and asks for a refresh. Opening, sending and closing share the
 * current kind, so it must not change during a request, which the disabled buttons prevent.
 */
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { isComposing } from '../../shared/keyboard.js'
import type { ChatPage } from '../chat-page.js'
import { NO_ANSWER, pullRequestText } from './panel-words.js'

/**
 * A key under fields becomes the control's name and is the key by which send reads the value, so
 * both must be changed together. The first field gets the focus when the form opens.
 */
const FORMS = {
  commit: { action: '커밋…', submit: '커밋', fields: { message: '커밋 메시지 (전체 변경을 담아요)' } },
  branch: { action: '브랜치…', submit: '브랜치 만들기', fields: { name: '새 브랜치 이름 (예: feature/x)' } },
  pr: {
    action: 'PR 올리기…',
    submit: '푸시하고 PR 올리기',
    fields: { title: 'PR 제목', body: 'PR 본문 (선택)', base: '기준 브랜치 (비우면 저장소 기본)' },
  },
}
type Kind = keyof typeof FORMS
type Outcome = { ok: true; text: string; url?: string | null } | { ok: false; error?: string }

interface ActionFormOptions {
  isIsolated(): boolean
  showMessage(text: string, warn?: boolean, url?: string | null): void
  /** The list of files may be out of date. */
  refresh(): void
}

function field([name, placeholder]: [string, string]) {
  const control = el(name === 'body' ? 'textarea' : 'input')
  return Object.assign(control, { name, placeholder, ariaLabel: placeholder, autocomplete: 'off' })
}
const fieldsOf = (kind: Kind) => Object.entries(FORMS[kind].fields).map(field)

/** The buttons for commit, branch and pull request, and the one form that they share. */
export function createActionForm(agent: ChatPage['agent'], { isIsolated, showMessage, refresh }: ActionFormOptions) {
  const row = el('div', 'actions')
  const form = el('form')
  form.hidden = true
  /** They keep their text while another action is done first, or the form is closed. */
  const fields = { commit: fieldsOf('commit'), branch: fieldsOf('branch'), pr: fieldsOf('pr') }
  let kind: Kind = 'commit'
  /** The message says why the last action failed, which is untrue of another one. */
  let hasFailed = false
  // These calls append the buttons to row in this order, so row has to exist before them.
  const buttons = { commit: action('commit'), branch: action('branch'), pr: action('pr') }

  function action(own: Kind) {
    const button = el('button', 'button', FORMS[own].action)
    button.addEventListener('click', () => {
      if (own === 'branch' && isIsolated()) showMessage('별도 작업 공간에서는 현재 작업 브랜치를 유지해 주세요.', true)
      else adeOpenForm(own)
    })
    row.append(button)
    return button
  }

  function close() {
    const { activeElement, body } = document
    // Checked before hiding, which would take the focus from a control inside. A user who has
    // moved on to another element is not pulled back.
    if (activeElement === body || form.contains(activeElement)) buttons[kind].focus()
    form.hidden = true
  }

  function adeOpenForm(next: Kind) {
    // Opening the same kind again keeps the message, since it still explains that action's
    // failure.
    if (hasFailed && next !== kind) showMessage('')
    kind = next
    const cancel = el('button', 'button ghost', '취소')
    cancel.addEventListener('click', close)
    const submit = el('button', 'button primary', FORMS[kind].submit)
    submit.type = 'submit'
    const end = el('div', 'actions end')
    end.append(cancel, submit)
    // The controls of the other kinds leave the document but keep their values, and FormData then
    // holds the fields of the current kind alone.
    form.replaceChildren(...fields[kind], end)
    form.hidden = false
    fields[kind][0]?.focus()
    form.scrollIntoView({ block: 'nearest' })
    refresh()
  }

  function empty(controls: ReturnType<typeof field>[]) {
    for (const control of controls) control.value = ''
  }

  // Turns the three kinds of answer into one Outcome. A refusal is passed on as it is, with its
  // error; a success gets its sentence here, and a pull request also its URL.
  async function send(value: (name: string) => string): Promise<Outcome> {
    if (kind === 'commit') {
      const answer = await answerOf(agent.adeCommit(value('message')))
      return answer.ok ? { ok: true, text: `커밋했어요: ${answer.hash}` } : answer
    }
    if (kind === 'branch') {
      const answer = await answerOf(agent.adeBranch(value('name')))
      return answer.ok ? { ok: true, text: `${answer.branch} 브랜치로 옮겼어요.` } : answer
    }
    const answer = await answerOf(agent.adePr({ title: value('title'), body: value('body'), base: value('base') }))
    return answer.ok ? { ok: true, text: pullRequestText(answer), url: answer.url } : answer
  }

  function setBusy(isBusy: boolean) {
    for (const button of [...form.querySelectorAll('button'), ...Object.values(buttons)]) button.disabled = isBusy
  }

  async function submitAdeForm(event: SubmitEvent) {
    event.preventDefault()
    const values = new FormData(form)
    setBusy(true)
    showMessage(kind === 'pr' ? '브랜치를 올리고 PR 을 만드는 중…' : '실행 중…')
    // An absent field counts as empty text.
    const outcome = await send((name) => String(values.get(name) ?? ''))
    setBusy(false)
    hasFailed = !outcome.ok
    if (!outcome.ok) {
      // The submit button lost the focus when it was disabled.
      if (document.activeElement === document.body) form.querySelector('input')?.focus()
      showMessage(outcome.error || NO_ANSWER, true)
    } else {
      empty(fields[kind])
      // The buttons must be enabled again by now, because close may focus the one of this kind and
      // a disabled button takes no focus.
      close()
      showMessage(outcome.text, false, outcome.url)
    }
    refresh()
  }

  form.addEventListener('submit', submitAdeForm)
  form.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || isComposing(event)) return
    event.preventDefault()
    close()
  })
  return {
    row,
    form,
    // Empties the fields of all three kinds, not just those on show, and leaves the focus alone.
    clear() {
      form.hidden = true
      empty(Object.values(fields).flat())
    },
  }
}
