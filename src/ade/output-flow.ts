/** Output within this time is sent as one message. */
const BATCH_MS = 4
/** Characters that the page has not drawn yet. */
const PAUSE_ABOVE = 1024 * 1024
/** Early enough for new output to arrive before the page has drawn everything. */
const RESUME_BELOW = 768 * 1024

/** Sends a shell's output to the page in batches, and pauses the shell while the page can't keep up. */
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
    /** After a page reload: output that was sent to the old document is never reported as drawn. */
    reset: () => drawn(undrawn),
  }
}
