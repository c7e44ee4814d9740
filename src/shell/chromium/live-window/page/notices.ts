const SHOWN_MS = 8_000

/**
 * Shows the app's notifications in a corner of the window. Their timeout starts only while the window has the focus.
 */
export function createNotices(root: HTMLElement, answer: (id: number, clicked: boolean) => void) {
  const shown = new Map<number, { element: HTMLElement; timer?: ReturnType<typeof setTimeout> }>()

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
      remove(id)
      const element = document.createElement('div')
      element.className = 'notice card'
      const open = document.createElement('button')
      open.type = 'button'
      open.className = 'open'
      const heading = document.createElement('strong')
      heading.textContent = title
      const text = document.createElement('span')
      text.textContent = body
      open.append(heading, text)
      open.addEventListener('click', () => answer(id, true))
      const close = document.createElement('button')
      close.type = 'button'
      close.className = 'button icon-only close'
      close.setAttribute('aria-label', '알림 닫기')
      close.addEventListener('click', () => answer(id, false))
      element.append(open, close)
      root.append(element)
      shown.set(id, { element })
      count()
    },
  }
}
