/*
 * Queues typing behind a step that returns a promise, here an edit command or a paste. With
 * nothing pending, input goes out at once; otherwise it waits, and its controller is looked up
 * only when its turn comes.
 */
import { logFailure } from './log-failure.js'
import type { EditCommand, KeyInput } from './protocol.js'
import type { ViewControllers } from './view-controllers.js'

type TypingController = NonNullable<ReturnType<ViewControllers['get']>>

/** Forwards keys and text to the focused view in the order in which they were typed, also after a slow paste. */
export function createTyping(
  controller: () => TypingController | undefined,
  setClipboard: (text: string, html: string) => Promise<void>,
) {
  let turn: Promise<void> | null = null
  const inOrder = (act: () => void | Promise<void>) => {
    const next = turn ? turn.then(act) : act()
    if (!next) return
    // A failed step is logged and the queue goes on. The turn is cleared only if no later step was
    // appended in the meantime.
    const settled: Promise<void> = next.catch(logFailure).finally(() => {
      if (turn === settled) turn = null
    })
    turn = settled
  }

  return {
    key: (input: KeyInput) => inOrder(() => void controller()?.input.key(input)),
    compose: (text: string) => inOrder(() => controller()?.input.compose(text)),
    commit: (text: string) => inOrder(() => controller()?.input.commit(text)),
    edit: (command: EditCommand) => inOrder(() => controller()?.input.edit(command)),
    paste: (text: string, html: string, files: string[]) =>
      inOrder(async () => {
        // Looked up once, so files and text go to the same view even if the focus moves during the
        // waits.
        const into = controller()
        if (files.length > 0 && (await into?.viewScript.pasteFiles(files, text, html))) return
        if (!text) return
        await setClipboard(text, html)
        await into?.input.edit('paste')
      }),
  }
}
