import { RECORDING_RATE, type SpeechAudio } from '../../shared/voice.js'
import type { createVoice } from './voice.js'

/** Synthesis starts from noise, so a syllable may be heard differently from run to run. */
const MIN_SIMILARITY = 0.85

/** Each sample is the mean of those that it replaces, which keeps high frequencies from folding back. */
function toRecordingRate({ pcm, sampleRate }: SpeechAudio) {
  const step = sampleRate / RECORDING_RATE
  return Float32Array.from({ length: Math.floor(pcm.length / step) }, (_, index) => {
    const span = pcm.subarray(Math.floor(index * step), Math.ceil((index + 1) * step))
    return span.reduce((sum, sample) => sum + sample, 0) / span.length
  })
}

/** From 0 to 1, by the edit distance of the letters. Spacing and punctuation don't count. */
function similarity(said: string, heard: string) {
  const [a = [], b = []] = [said, heard].map((text): string[] => text.normalize('NFC').match(/[\p{L}\p{N}]/gu) ?? [])
  let distances = Array.from({ length: b.length + 1 }, (_, index) => index)
  for (const letter of a) {
    const next = [distances[0]! + 1]
    for (const [index, other] of b.entries()) {
      next.push(Math.min(next[index]! + 1, distances[index + 1]! + 1, distances[index]! + (letter === other ? 0 : 1)))
    }
    distances = next
  }
  return 1 - distances[b.length]! / Math.max(a.length, b.length)
}

/** Downloads what is missing, speaks a sentence and transcribes it. Returns whether the two match. */
export async function checkVoice(voice: ReturnType<typeof createVoice>, sentence: string, log = console.log) {
  for (const kind of ['tts', 'stt'] as const) {
    const { name, installed } = voice.status().models[kind]
    if (installed) continue
    let logged = -1
    await voice.download(kind, ({ received, total }) => {
      const percent = Math.floor((received / total) * 10) * 10
      if (percent > logged) log(`${name}: ${percent} %`)
      logged = Math.max(logged, percent)
    })
  }
  const startedAt = performance.now()
  const audio = await voice.speak(sentence)
  if (!audio) throw new Error('the sentence holds nothing to speak')
  const spokenAt = performance.now()
  log(`said   ${sentence} (${Math.round(spokenAt - startedAt)} ms)`)
  const heard = await voice.transcribe(toRecordingRate(audio), 'auto')
  log(`heard  ${heard} (${Math.round(performance.now() - spokenAt)} ms)`)
  const score = similarity(sentence, heard)
  log(`${score >= MIN_SIMILARITY ? 'ok' : 'FAIL'} ${Math.round(score * 100)} % alike`)
  return score >= MIN_SIMILARITY
}
