import type { EventEmitter } from 'node:events'
import { createDialogBoxes, type PageDialog } from '../../dialog-boxes.js'
import type { MessageBoxOptions } from '../../shell.js'
import { shellEvent } from '../shell-event.js'
import type { PageTarget } from './page-target.js'

interface OpeningDialog extends Omit<PageDialog, 'type'> {
  type: PageDialog['type'] | 'beforeunload'
}

/**
 * Handles the dialogs that block a page. The app's listeners decide synchronously about `beforeunload`; `alert` and
 * `confirm` are shown in the window.
 */
export function createPageDialogs(
  page: PageTarget,
  events: EventEmitter,
  {
    show,
    suppression,
    keepPage,
  }: {
    /** Resolves when the user has answered, which is after the page was shown. */
    show(options: MessageBoxOptions): Promise<{ response: number }>
    suppression(): string | null
    /** Cancels the navigation that has just begun. */
    keepPage(): void
  },
) {
  const boxes = createDialogBoxes(show, suppression, (question) =>
    events.emit('prompt-canceled', shellEvent(), question),
  )
  let open: { stays: boolean } | null = null
  events.on('destroyed', boxes.close)
  events.on('did-navigate', () => {
    boxes.close()
    boxes.reset()
  })
  const answer = (accept: boolean) => page.send('Page.handleJavaScriptDialog', { accept })

  page.on<OpeningDialog>('Page.javascriptDialogOpening', async ({ type, ...dialog }) => {
    const asked = { stays: false }
    open = asked
    if (type === 'beforeunload') {
      const leave = shellEvent()
      events.emit('will-prevent-unload', leave)
      asked.stays = !leave.defaultPrevented
      return answer(leave.defaultPrevented)
    }
    const accepted = await boxes.ask({ type, ...dialog })
    if (open === asked) answer(accepted === true)
  })
  page.on<{ result: boolean }>('Page.javascriptDialogClosed', ({ result }) => {
    // Another DevTools client has accepted the dialog first. The app's decision has priority. As in Electron, its box
    // stays until the app closes it.
    if (open?.stays && result) keepPage()
    open = null
  })

  return {
    closeBoxes: boxes.close,
    get isOpen() {
      return open !== null
    },
  }
}
