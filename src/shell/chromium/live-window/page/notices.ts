/*
 * Keeps one card for each notification id. A click, the close button and the timeout only report
 * through `answer`; the card stays until `remove` is called.
 */
import { button, closeButton, element } from './elements.js'

const SHOWN_MS = 8_000

/**
 * Shows the app's notifications in a corner of the window. Their timeout starts only while the window has the focus.
 */
export function createNotices(root: HTMLElement, answer: (id: number, clicked: boolean) => void) {
  const shown = new Map<number, { element: HTMLElement; timer?: ReturnType<typeof setTimeout> }>()

  // Restarts the time of all cards, so a new card or a focus change gives the older ones the full
  // 8 seconds again.
  const count = () => {
    for (const [id, notice] of shown) {
      clearTimeout(notice.timer)
      notice.timer = document.hasFocus() ? setTimeout(() => answer(id, false), SHOWN_MS) : undefined
    }
  }
  addEventListener('focus', count)
  addEventListener('blur', count)

  const remove = (id: number) => {
    clearTimeout(shown.get(id)?.timer)
    shown.get(id)?.element.remove()
    shown.delete(id)
  }

  return {
    remove,
    show(id: number, title: string, body: string) {
      // A second notification with the same id replaces the first, including its timer.
      remove(id)
      const notice = element('div', 'notice card')
      const open = button('', 'open', () => answer(id, true))
      open.append(element('strong', '', title), element('span', '', body))
      notice.append(
        open,
        closeButton('알림 닫기', () => answer(id, false)),
      )
      root.append(notice)
      shown.set(id, { element: notice })
      count()
    },
  }
}
