import { withTimeout } from '../../../base/with-timeout.js'
import { messageOf } from '../../../shared/message-of.js'
import type { EditCommand, KeyInput } from './protocol.js'
import type { ViewControllers } from './view-controllers.js'

type TypingController = NonNullable<ReturnType<ViewControllers['get']>>

/** An unresponsive page must not block the keys of other views. */
const TAB_MS = 3_000
const TAB = { key: 'Tab', code: 'Tab', keyCode: 9 }

/** Forwards keys and text to the focused view in the order in which they were typed, also after a slow paste. */
export function createTyping(
  controller: () => TypingController | undefined,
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

  /** Tab after a view's last control moves the focus to the next view, F6 always does. Shift reverses both. */
  async function moveFocus(input: KeyInput) {
    const backwards = input.modifiers.shift
    const from = controller()
    if (from && input.key === 'Tab') {
      await from.viewScript.markEdge(backwards ? 'start' : 'end')
      await from.input.key(input)
      if (!(await from.viewScript.removeMark()) || controller()?.input !== from.input) return
    }
    focusNextView(backwards)
    const into = controller()
    if (!into) return
    // A Tab from the edge lets the page's own tab order choose its first control.
    await into.viewScript.markEdge(backwards ? 'end' : 'start', { focus: true })
    await into.input.key({ ...input, ...TAB })
    await into.viewScript.removeMark()
  }

  return {
    key(input: KeyInput) {
      const { alt, ctrl, meta } = input.modifiers
      const moves = input.down && (input.key === 'Tab' || input.key === 'F6') && !alt && !ctrl && !meta
      inOrder(() =>
        moves
          ? withTimeout(moveFocus(input), TAB_MS, 'a view does not answer Tab')
          : void controller()?.input.key(input),
      )
    },
    compose: (text: string) => inOrder(() => controller()?.input.compose(text)),
    commit: (text: string) => inOrder(() => controller()?.input.commit(text)),
    edit: (command: EditCommand) => inOrder(() => controller()?.input.edit(command)),
    paste: (text: string, html: string, files: string[]) =>
      inOrder(async () => {
        const into = controller()
        if (files.length > 0 && (await into?.viewScript.pasteFiles(files, text, html))) return
        if (!text) return
        await setClipboard(text, html)
        await into?.input.edit('paste')
      }),
  }
}
