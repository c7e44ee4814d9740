import { type TranscriptItem, type UserItem, WAITING } from '../../../shared/transcript.js'
import { byId } from '../../shared/elements.js'
import { isComposing } from '../../shared/keyboard.js'
import { play, stop } from '../../shared/voice-playback.js'
import type { ChatPage } from '../chat-page.js'

/** The answer since the user's last message. A queued message doesn't count as the last one. */
function lastAnswer(items: readonly TranscriptItem[]) {
  const item = items.findLast((each) =>
    each.kind === 'user' ? each.tag !== WAITING : each.kind === 'agent' && each.markdown.trim(),
  )
  return item?.kind === 'agent' ? item.markdown : null
}

/** Reads the answer to a dictated message aloud, if the settings ask for that. */
export function createReadAloud({ conversation, composer, notice }: ChatPage, mayRead: () => boolean) {
  const { voice } = window
  const stopButton = byId('readingStop')
  /** Dictated messages whose turn has not ended yet. */
  let dictated: UserItem[] = []
  /** Incremented by every stop and every new reading. Speech of an older generation is not played. */
  let generation = 0

  function hideStopButton() {
    if (document.activeElement === stopButton) composer.focus()
    stopButton.hidden = true
  }

  function stopReading() {
    generation += 1
    stop()
    hideStopButton()
  }

  async function readLastAnswer() {
    const markdown = lastAnswer(conversation.transcript.items)
    if (!markdown) return
    const status = await voice.status()
    if (!status.ok || !status.value.settings.readAloud || !status.value.models.tts.installed || !mayRead()) return
    const mine = ++generation
    // A long answer takes many seconds to synthesise.
    stopButton.hidden = false
    const spoken = await voice.speak(markdown)
    if (mine !== generation) return
    if (!spoken.ok) notice(spoken.error, true)
    else if (spoken.value) await play(spoken.value.pcm, spoken.value.sampleRate)
    if (mine === generation) hideStopButton()
  }

  composer.onDictationSent(() => {
    const item = conversation.transcript.items.at(-1)
    if (item?.kind === 'user') dictated.push(item)
  })
  conversation.onTurnEnd(({ wasStopped }) => {
    if (dictated.every(({ tag }) => tag === WAITING)) return
    dictated = dictated.filter(({ tag }) => tag === WAITING)
    if (!wasStopped) void readLastAnswer()
  })
  stopButton.addEventListener('click', stopReading)
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || stopButton.hidden) return
    event.preventDefault()
    stopReading()
  })

  return { stopReading }
}
