import type { TouchedItem, Transcript } from '../../../shared/transcript/transcript-model.js'

/** How long a change waits for others. With the time to write it, a crash loses at most the last second. */
const DELAY_MS = 600
/**
 * Each save writes the whole conversation: the longer it is, the less often an answer's growing text is saved. Of a very
 * long one, a crash loses the last five seconds.
 */
const TEXT_MS = { perItem: 4, most: 5_000 }

interface Waiting {
  transcript: Transcript
  id: string
  /** The first item that has changed since the last save. */
  from: number
  /** When it is saved. */
  time: number
  timer: ReturnType<typeof setTimeout>
}

/**
 * Saves a conversation soon after it has changed. Each save belongs to the transcript for which it was scheduled, and
 * contains only what has changed, so that a long conversation streams as smoothly as a short one.
 */
export function createSaver(agent: Pick<typeof window.agent, 'saveConversation'>) {
  let waiting: Waiting | null = null
  /** The transcript that the task holds as last saved, so that it accepts partial saves. */
  let savedTranscript: Transcript | null = null

  async function flush(): Promise<void> {
    if (!waiting) return
    const { transcript, id, timer } = waiting
    const from = savedTranscript === transcript ? waiting.from : 0
    clearTimeout(timer)
    waiting = null
    const { length } = transcript.items
    const payload = { id, items: transcript.items.slice(from), ...(from > 0 && { from }) }
    const answer = await agent.saveConversation(payload).catch((error) => console.warn('save', error))
    savedTranscript = answer?.saved && answer.count === length ? transcript : null
    // The task no longer holds the transcript that this part belongs to.
    if (from > 0 && !savedTranscript) schedule(transcript)
  }

  /** `item` is the one that has changed; without it, every item may have. */
  function schedule(transcript: Transcript, item?: TouchedItem) {
    const id = transcript.conversationId
    if (!id) return
    if (waiting && waiting.transcript !== transcript) flush()
    const now = performance.now()
    const isText = item?.kind === 'agent' || item?.kind === 'thought'
    const textDelay = isText ? Math.min(TEXT_MS.perItem * transcript.items.length, TEXT_MS.most) : 0
    const time = Math.min(now + Math.max(DELAY_MS, textDelay), waiting?.time ?? Number.POSITIVE_INFINITY)
    const index = item ? transcript.items.lastIndexOf(item) : 0
    const from = Math.max(0, Math.min(index, waiting?.from ?? index))
    clearTimeout(waiting?.timer)
    waiting = { transcript, id, from, time, timer: setTimeout(flush, time - now) }
  }

  return {
    schedule,
    flush,
    /** Call when the task has sent exactly these items: from now on only changes are saved. */
    markSaved(transcript: Transcript) {
      savedTranscript = transcript
    },
  }
}
