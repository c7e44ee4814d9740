import { withTimeout } from '../../../base/with-timeout.js'
import { messageOf } from '../../../shared/message-of.js'
import type { EditCommand, KeyInput } from './protocol.js'
import type { Seats } from './view-controllers.js'

type TypingSeat = NonNullable<ReturnType<Seats['get']>>

/** A page that hangs must not hold up the keys meant for other views. */
const TAB_MS = 3_000
const TAB = { key: 'Tab', code: 'Tab', keyCode: 9 }

/** Brings text to the view that has the keyboard, in the order it was typed, also behind a paste that takes a moment. */
export function createTyping(
  seat: () => TypingSeat | undefined,
  setClipboard: (text: string, html: string) => Promise<void>,
  focusNextView: (backwards: boolean) => void,
  { log = console.warn } = {},
) {
  let turn: Promise<void> | null = null
  const inOrder = (act: () => void | Promise<void>) => {
    const next = turn ? turn.then(act) : act()
    if (!next) return
    const settled: Promise<void> = next
      .catch((error) => log(`[live-window] ${messageOf(error)}`))
      .finally(() => {
        if (turn === settled) turn = null
      })
    turn = settled
  }

  /** Tab past a view's last control goes on to the next view, F6 at once; with Shift both go backwards. */
  async function moveFocus(input: KeyInput) {
    const backwards = input.modifiers.shift
    const from = seat()
    if (from && input.key === 'Tab') {
      await from.companion.markEdge(backwards ? 'start' : 'end')
      await from.input.key(input)
      if (!(await from.companion.removeMark()) || seat()?.input !== from.input) return
    }
    focusNextView(backwards)
    const into = seat()
    if (!into) return
    // From the edge, the page's own tab order finds its first control.
    await into.companion.markEdge(backwards ? 'end' : 'start', { focus: true })
    await into.input.key({ ...input, ...TAB })
    await into.companion.removeMark()
  }

  return {
    key(input: KeyInput) {
      const { alt, ctrl, meta } = input.modifiers
      const moves = input.down && (input.key === 'Tab' || input.key === 'F6') && !alt && !ctrl && !meta
      inOrder(() =>
        moves ? withTimeout(moveFocus(input), TAB_MS, 'a view does not answer Tab') : void seat()?.input.key(input),
      )
    },
    compose: (text: string) => inOrder(() => seat()?.input.compose(text)),
    commit: (text: string) => inOrder(() => seat()?.input.commit(text)),
    edit: (command: EditCommand) => inOrder(() => seat()?.input.edit(command)),
    paste: (text: string, html: string, files: string[]) =>
      inOrder(async () => {
        const into = seat()
        if (files.length > 0 && (await into?.companion.pasteFiles(files, text, html))) return
        if (!text) return
        await setClipboard(text, html)
        await into?.input.edit('paste')
      }),
  }
}
