import type { EventEmitter } from 'node:events'
import type { MessageBoxOptions } from '../../shell.js'
import { shellEvent } from '../shell-event.js'
import type { PageTarget } from './page-target.js'

interface OpeningDialog {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  message: string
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
    keepPage,
  }: {
    show(options: MessageBoxOptions): Promise<{ response: number }>
    /** Cancels the navigation that has just begun. */
    keepPage(): void
  },
) {
  let open: { closed: AbortController; stays: boolean } | null = null
  const answer = (accept: boolean) => page.send('Page.handleJavaScriptDialog', { accept })

  page.on<OpeningDialog>('Page.javascriptDialogOpening', async ({ type, message }) => {
    const asked = { closed: new AbortController(), stays: false }
    open = asked
    if (type === 'beforeunload') {
      const leave = shellEvent()
      events.emit('will-prevent-unload', leave)
      asked.stays = !leave.defaultPrevented
      return answer(leave.defaultPrevented)
    }
    // As in Electron, `prompt` is not supported.
    if (type === 'prompt') return answer(false)
    const buttons = type === 'alert' ? ['확인'] : ['확인', '취소']
    const { response } = await show({
      message,
      buttons,
      defaultId: 0,
      cancelId: buttons.length - 1,
      signal: asked.closed.signal,
    }).catch(() => ({ response: buttons.length - 1 }))
    if (open === asked) answer(response === 0)
  })
  page.on<{ result: boolean }>('Page.javascriptDialogClosed', ({ result }) => {
    // Another DevTools client has accepted the dialog first. The app's decision has priority.
    if (open?.stays && result) keepPage()
    open?.closed.abort()
    open = null
  })

  return {
    get isOpen() {
      return open !== null
    },
  }
}
