import type { EventEmitter } from 'node:events'

/** Electron's time limit for a page's response to an input event. */
const UNRESPONSIVE_MS = 30_000

/** Emits `unresponsive` when a page doesn't respond to the user's input: once, until it has caught up. */
export function createPageHealth(events: EventEmitter, dialogs: { readonly isOpen: boolean }) {
  let silent = 0

  return {
    watch<Result>(method: string, answer: Promise<Result>): Promise<Result> {
      if (!method.startsWith('Input.')) return answer
      let late = false
      const timer = setTimeout(() => {
        // A page with an open dialog waits for the user.
        if (dialogs.isOpen) return
        late = true
        if (++silent === 1) events.emit('unresponsive')
      }, UNRESPONSIVE_MS)
      const answered = () => {
        clearTimeout(timer)
        if (late) silent--
      }
      answer.then(answered, answered)
      return answer
    },
  }
}
