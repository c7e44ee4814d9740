import type { EditCommand, KeyInput } from './protocol.js'
import type { Seats } from './seats.js'

type TypingSeat = NonNullable<ReturnType<Seats['get']>>

/** Brings text to the view that has the keyboard, in the order it was typed, also behind a paste that takes a moment. */
export function createTyping(
  seat: () => TypingSeat | undefined,
  setClipboard: (text: string, html: string) => Promise<void>,
  { log = console.warn } = {},
) {
  let turn: Promise<void> | null = null
  const inOrder = (act: () => void | Promise<void>) => {
    const next = turn ? turn.then(act) : act()
    if (!next) return
    const settled: Promise<void> = next
      .catch((error: Error) => log(`[live-window] ${error.message}`))
      .finally(() => {
        if (turn === settled) turn = null
      })
    turn = settled
  }

  return {
    key: (input: KeyInput) => inOrder(() => seat()?.input.key(input)),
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
