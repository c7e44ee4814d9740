import type { ToPage } from './protocol.js'

interface Notification {
  title: string
  body: string
  onClick(): void
}

/** Keeps the app's notifications until they are clicked or time out. */
export function createNotifications(broadcast: (message: ToPage) => void) {
  const open = new Map<number, Notification>()
  let last = 0

  const settle = (id: number, clicked: boolean) => {
    const notification = open.get(id)
    if (!notification) return
    open.delete(id)
    broadcast({ type: 'notice-gone', id })
    if (clicked) notification.onClick()
  }

  return {
    show({ title, body }: { title: string; body: string }, onClick: () => void) {
      const id = ++last
      open.set(id, { title, body, onClick })
      broadcast({ type: 'notice', id, title, body })
    },
    settle,
    /** The open notifications, for a new client. */
    messages: (): ToPage[] => [...open].map(([id, { title, body }]) => ({ type: 'notice', id, title, body })),
  }
}
