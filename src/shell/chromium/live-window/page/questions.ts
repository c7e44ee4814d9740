/*
 * Builds one modal dialog per question and reports what the user does through the callbacks given
 * to createQuestions. The map from question id to dialog is the shared state: show fills it, close
 * empties it, and showListing uses it to find the file dialog that a listing belongs to. An answer
 * is only passed on, and the dialog stays open until close is called with its id.
 */
import type { Listing, Question } from '../protocol.js'
import { button, element } from './elements.js'
import { createFileDialog } from './file-dialog.js'

const TONES = { none: '', info: 'i', question: '?', warning: '!', error: '×' }

function messageBox(
  dialog: HTMLDialogElement,
  { tone, message, detail, buttons, defaultId, cancelId }: Extract<Question, { kind: 'message' }>,
  answer: (answer: unknown) => void,
) {
  dialog.className = `message ${tone}`
  dialog.setAttribute('role', 'alertdialog')
  const sign = element('span', 'sign', TONES[tone])
  sign.setAttribute('aria-hidden', 'true')
  const heading = element('h2', '', message)
  heading.id = `${dialog.id}-title`
  const text = element('p', '', detail)
  text.id = `${dialog.id}-text`
  const row = element('footer')
  const made = buttons.map((label, index) =>
    button(label, index === defaultId ? 'button primary' : 'button', () => answer(index)),
  )
  row.append(...made)
  dialog.setAttribute('aria-labelledby', heading.id)
  if (detail) dialog.setAttribute('aria-describedby', text.id)
  dialog.append(...(tone === 'none' ? [] : [sign]), heading, ...(detail ? [text] : []), row)
  dialog.addEventListener('cancel', (event) => {
    // The browser would close the dialog on Escape while its id stayed in the map. The cancel
    // answer is sent instead, and close removes both together.
    event.preventDefault()
    answer(cancelId)
  })
  dialog.addEventListener('keydown', (event) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key]
    const here = made.indexOf(document.activeElement as HTMLButtonElement)
    // A negative index counts from the end. With three buttons, ArrowLeft on the first gives -1 %
    // 3 = -1, the last button; ArrowRight on the last gives 3 % 3 = 0.
    if (step && here >= 0) made.at((here + step) % made.length)?.focus()
  })
  // Without a default button, the dialog itself takes the keys. Otherwise the browser would choose the first button.
  dialog.tabIndex = -1
  // The caller runs this after showModal, since a closed dialog can't take the focus.
  return { focus: () => (made[defaultId] ?? dialog).focus() }
}

/** Shows the app's dialogs, each until it is answered in this or another client. */
export function createQuestions(on: {
  answer(id: number, answer: unknown): void
  list(id: number, path: string): void
  makeFolder(id: number, path: string, name: string): void
  done(): void
}) {
  const open = new Map<number, { dialog: HTMLDialogElement; showListing?(listing: Listing): void }>()

  const close = (id: number) => {
    const shown = open.get(id)
    if (!shown) return
    open.delete(id)
    shown.dialog.close()
    shown.dialog.remove()
    if (open.size === 0) on.done()
  }

  return {
    show(id: number, question: Question) {
      // A question that is sent twice keeps its first dialog.
      if (open.has(id)) return
      const dialog = element('dialog')
      dialog.id = `question-${id}`
      // showModal throws if the dialog isn't in the document yet.
      document.body.append(dialog)
      const answer = (value: unknown) => on.answer(id, value)
      if (question.kind === 'message') {
        const { focus } = messageBox(dialog, question, answer)
        open.set(id, { dialog })
        dialog.showModal()
        focus()
        return
      }
      const { showListing, focus } = createFileDialog(dialog, question, {
        answer,
        list: (path) => on.list(id, path),
        makeFolder: (path, name) => on.makeFolder(id, path, name),
      })
      open.set(id, { dialog, showListing })
      dialog.showModal()
      focus()
    },
    showListing: (id: number, listing: Listing) => open.get(id)?.showListing?.(listing),
    close,
    isOpen: () => open.size > 0,
    /** Called when the connection is lost: the app sends open dialogs again after a reconnect. */
    reset() {
      for (const id of [...open.keys()]) close(id)
    },
  }
}
