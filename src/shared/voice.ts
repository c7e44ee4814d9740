export type VoiceModelKind = 'stt' | 'tts'

export interface VoiceSettings {
  language: 'auto' | 'ko' | 'en' | 'ja' | 'zh' | 'es' | 'fr' | 'de' | 'vi'
  readAloud: boolean
  voice: string
  speed: number
  /** Seconds of quiet that end a dictation and send it; 0: the user ends it. */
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
