import { byId, el, setText } from '../../shared/elements.js'
import type { Recording } from './recorder.js'

export type VoiceState = 'idle' | 'rec' | 'busy'

const WAVE_BARS = 48
const PLACEHOLDERS = { idle: null, rec: '듣고 있어요…', busy: '받아쓰는 중…' }

const clockText = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`

/** Replaces the composer's buttons during a dictation. */
export function createVoiceBar(setPlaceholder: (text: string | null) => void, finish: (cancels: boolean) => void) {
  const bar = byId('voiceBar')
  const time = byId('voiceTime')
  const cancelButton = byId('voiceCancel')
  const finishButton = byId('voiceFinish', HTMLButtonElement)
  const waveBars = Array.from({ length: WAVE_BARS }, () => el('span'))
  let frame = 0

  byId('voiceWave').append(...waveBars)
  cancelButton.addEventListener('click', () => finish(true))
  finishButton.addEventListener('click', () => finish(false))

  return {
    /** Also stops the waveform. */
    showVoiceBar(state: VoiceState, hint = '') {
      cancelAnimationFrame(frame)
      bar.hidden = state === 'idle'
      byId('bar').hidden = state !== 'idle'
      bar.dataset.state = state
      cancelButton.hidden = finishButton.disabled = state === 'busy'
      setText(byId('voiceHint'), hint)
      setPlaceholder(PLACEHOLDERS[state])
    },
    animateWave(recording: Recording) {
      const levels = waveBars.map(() => 0)
      const startedAt = performance.now()
      function draw() {
        levels.shift()
        levels.push(recording.level())
        for (const [index, { style }] of waveBars.entries()) style.height = `${3 + Math.round(levels[index]! * 25)}px`
        time.textContent = clockText(Math.floor((performance.now() - startedAt) / 1000))
        frame = requestAnimationFrame(draw)
      }
      draw()
    },
  }
}
