/** Pieces that come within this time travel as one message. */
const BATCH_MS = 4
/** Characters that the page has not drawn yet. */
const PAUSE_ABOVE = 1024 * 1024
/** Early enough for new output to arrive before the page has run dry. */
const RESUME_BELOW = 768 * 1024

/** Carries a shell's output to the page in few messages, and holds the shell back while the page is behind. */
export function createOutputFlow({ send, pause, resume }: { send(text: string): void; pause(): void; resume(): void }) {
  let batch = ''
  let undrawn = 0
  let timer: NodeJS.Timeout | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    if (batch) send(batch)
    batch = ''
  }

  function drawn(count: number) {
    undrawn = Math.max(0, undrawn - count)
    if (undrawn < RESUME_BELOW) resume()
  }

  return {
    push(text: string) {
      batch += text
      undrawn += text.length
      timer ??= setTimeout(flush, BATCH_MS)
      if (undrawn > PAUSE_ABOVE) pause()
    },
    flush,
    drawn,
    /** A new page never reports what the old one was sent. */
    reset: () => drawn(undrawn),
  }
}
