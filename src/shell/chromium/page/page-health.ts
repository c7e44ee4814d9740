import type { EventEmitter } from 'node:events'

/** As long as Electron waits for a page that got a key or a click. */
const PATIENCE_MS = 30_000

/** Notices a page that leaves a person's input unanswered. */
export function createPageHealth(events: EventEmitter, dialogs: { readonly isOpen: boolean }) {
  let silent = 0

  return {
    watch<Result>(method: string, answer: Promise<Result>): Promise<Result> {
      if (!method.startsWith('Input.')) return answer
      let late = false
      const timer = setTimeout(() => {
        // A page that asks something waits for the person, not the other way round.
        if (dialogs.isOpen) return
        late = true
        if (++silent === 1) events.emit('unresponsive')
      }, PATIENCE_MS)
      const answered = () => {
        clearTimeout(timer)
        if (late && --silent === 0) events.emit('responsive')
      }
      answer.then(answered, answered)
      return answer
    },
  }
}
