import type { ToPage } from './protocol.js'

interface Notification {
  title: string
  body: string
  on: { click(): void; close(): void }
}

/** Keeps the app's notifications until someone clicks one or its time is over. */
export function createNotifications(tell: (message: ToPage) => void) {
  const open = new Map<number, Notification>()
  let last = 0

  const settle = (id: number, clicked = false) => {
    const notification = open.get(id)
    if (!notification) return
    open.delete(id)
    tell({ type: 'notice-gone', id })
    if (clicked) notification.on.click()
    else notification.on.close()
  }

  return {
    show({ title, body }: { title: string; body: string }, on: Notification['on']) {
      const id = ++last
      open.set(id, { title, body, on })
      tell({ type: 'notice', id, title, body })
      return { close: () => settle(id) }
    },
    settle,
    /** What a page that has just come must show. */
    messages: (): ToPage[] => [...open].map(([id, { title, body }]) => ({ type: 'notice', id, title, body })),
  }
}
