import type { EventEmitter } from 'node:events'
import { SAFE_DIALOGS } from '../base/safe-dialogs.js'
import { createDialogBoxes, type PageDialog } from './dialog-boxes.js'
import type { MessageBoxOptions } from './shell.js'

interface DialogInfo {
  frame: { url: string } | null
  dialogType: PageDialog['type']
  messageText: string
}
type Answer = (accepted: boolean, text: string) => void

/**
 * Electron's own boxes for `alert` and `confirm` are English, don't name the site, and stay when a tool has answered the
 * dialog over the debugger. These take their place. The events are internal: should they change, Electron's boxes remain.
 * Returns a function that closes the open boxes.
 */
export function replacePageDialogs(
  contents: EventEmitter,
  show: (options: MessageBoxOptions) => Promise<{ response: number }>,
) {
  const originals = contents.listeners('-run-dialog')
  if (originals.length === 0) console.warn('[shell] Electron shows page dialogs in another way than expected')
  const cancelPrompt = (question: string) => contents.emit('prompt-canceled', {}, question)
  const boxes = createDialogBoxes(show, () => SAFE_DIALOGS.safeDialogsMessage, cancelPrompt)
  // Electron's own `prompt` only throws an error.
  contents.on('console-message', ({ message }: { message?: string }) => {
    if (/\bprompt\(\) is .*not /.test(String(message))) cancelPrompt('')
  })
  contents.removeAllListeners('-run-dialog')
  contents.on('-run-dialog', async (info: DialogInfo, answer: Answer) => {
    if (typeof info?.messageText !== 'string') {
      for (const original of originals) Reflect.apply(original, contents, [info, answer])
      return
    }
    const { frame, dialogType: type, messageText: message } = info
    const accepted = await boxes.ask({ url: frame?.url ?? '', type, message })
    // A closed box belongs to a dialog that has an answer already.
    if (accepted !== null) answer(accepted, '')
  })
  // Emitted when the page leaves its document.
  contents.on('-cancel-dialogs', boxes.close)
  contents.on('did-navigate', boxes.reset)
  return () => void contents.emit('-cancel-dialogs')
}
