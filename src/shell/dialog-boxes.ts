import { isWebAddress } from '../shared/web-rules.js'
import type { MessageBoxOptions } from './shell.js'

export interface PageDialog {
  /** Of the frame that asks. */
  url: string
  type: 'alert' | 'confirm' | 'prompt'
  message: string
}

/** Shows the alerts and questions of one page. */
export function createDialogBoxes(
  show: (options: MessageBoxOptions) => Promise<{ response: number }>,
  /** Names the button that refuses the page's further dialogs, from the second one on; null without such a button. */
  suppression: () => string | null,
  onPrompt: (question: string) => void,
) {
  const boxes = new Set<AbortController>()
  /** Since the page's document arrived. */
  let count = 0
  let isSuppressed = false

  return {
    /** Resolves with the user's answer, or with null when the box was closed. */
    async ask({ url, type, message }: PageDialog): Promise<boolean | null> {
      if (type === 'prompt') onPrompt(message)
      if (type === 'prompt' || isSuppressed) return false
      const buttons = type === 'alert' ? ['확인'] : ['확인', '취소']
      const cancelId = buttons.length - 1
      const refusal = suppression()
      if (refusal !== null && count++ > 0) buttons.push(refusal)
      // A page must not ask in the app's voice.
      const site = isWebAddress(url) ? new URL(url).host : ''
      const box = new AbortController()
      boxes.add(box)
      const { response } = await show({
        ...(site ? { message: `${site}의 메시지`, detail: message } : { message }),
        buttons,
        defaultId: 0,
        cancelId,
        signal: box.signal,
      }).catch(() => ({ response: cancelId }))
      boxes.delete(box)
      if (box.signal.aborted) return null
      isSuppressed = refusal !== null && buttons[response] === refusal
      return response === 0
    },
    close() {
      for (const box of boxes) box.abort()
    },
    /** The page has another document. */
    reset() {
      count = 0
      isSuppressed = false
    },
  }
}
