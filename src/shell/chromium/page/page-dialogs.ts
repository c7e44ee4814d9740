import type { EventEmitter } from 'node:events'
import { isWebAddress } from '../../../shared/web-rules.js'
import type { MessageBoxOptions } from '../../shell.js'
import { shellEvent } from '../shell-event.js'
import type { PageTarget } from './page-target.js'

interface OpeningDialog {
  /** Of the frame that asks. */
  url: string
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
    suppression,
    keepPage,
  }: {
    /** Resolves when the user has answered, which is after the page was shown. */
    show(options: MessageBoxOptions): Promise<{ response: number }>
    /** Names the button that refuses the page's further dialogs, from the second one on; null without such a button. */
    suppression: string | null
    /** Cancels the navigation that has just begun. */
    keepPage(): void
  },
) {
  let open: { closed: AbortController; stays: boolean } | null = null
  /** Since the page's document arrived. */
  let count = 0
  let isSuppressed = false
  events.on('did-navigate', () => {
    count = 0
    isSuppressed = false
  })
  const answer = (accept: boolean) => page.send('Page.handleJavaScriptDialog', { accept })

  page.on<OpeningDialog>('Page.javascriptDialogOpening', async ({ type, message, url }) => {
    const asked = { closed: new AbortController(), stays: false }
    open = asked
    if (type === 'beforeunload') {
      const leave = shellEvent()
      events.emit('will-prevent-unload', leave)
      asked.stays = !leave.defaultPrevented
      return answer(leave.defaultPrevented)
    }
    // As in Electron, `prompt` is not supported.
    if (type === 'prompt' || isSuppressed) return answer(false)
    const buttons = type === 'alert' ? ['확인'] : ['확인', '취소']
    const cancelId = buttons.length - 1
    if (suppression !== null && count++ > 0) buttons.push(suppression)
    // A page must not ask in the app's voice.
    const site = isWebAddress(url) ? new URL(url).host : ''
    const { response } = await show({
      ...(site ? { message: `${site}의 메시지`, detail: message } : { message }),
      buttons,
      defaultId: 0,
      cancelId,
      signal: asked.closed.signal,
    }).catch(() => ({ response: cancelId }))
    if (open !== asked) return
    isSuppressed = suppression !== null && buttons[response] === suppression
    answer(response === 0)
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
