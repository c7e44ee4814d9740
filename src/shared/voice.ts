export type VoiceModelKind = 'stt' | 'tts'

/** Recordings are mono at this rate, which the recognition model expects. */
export const RECORDING_RATE = 16_000

export const LANGUAGES = ['auto', 'ko', 'en', 'ja', 'zh', 'es', 'fr', 'de', 'vi'] as const
export const VOICES = ['F1', 'F2', 'F3', 'F4', 'F5', 'M1', 'M2', 'M3', 'M4', 'M5']
export const SPEEDS = [0.75, 1, 1.25, 1.5, 2]
export const PAUSES = [0, 1, 1.5, 2, 3]

export interface VoiceSettings {
  language: (typeof LANGUAGES)[number]
  readAloud: boolean
  voice: string
  speed: number
  /** Seconds of silence that end a dictation and send it; 0: the user ends it. */
  pauseBeforeSend: number
}

export interface VoiceModelStatus {
  name: string
  bytes: number
  installed: boolean
  downloading: boolean
}

export interface VoiceStatus {
  supported: boolean
  models: Record<VoiceModelKind, VoiceModelStatus>
  settings: VoiceSettings
  voices: string[]
}

export interface VoiceProgress {
  kind: VoiceModelKind
  received: number
  total: number
  done?: true
}

/** Mono samples from -1 to 1. */
export interface SpeechAudio {
  pcm: Float32Array
  sampleRate: number
}

export function joinSamples(pieces: readonly Float32Array[]): Float32Array {
  const joined = new Float32Array(pieces.reduce((sum, { length }) => sum + length, 0))
  let offset = 0
  for (const piece of pieces) {
    joined.set(piece, offset)
    offset += piece.length
  }
  return joined
}
