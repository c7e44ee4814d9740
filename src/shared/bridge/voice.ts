/*
 * Declares the speech operations that task pages can ask of the app. Each request resolves to one
 * `VoiceAnswer`, while progress arrives separately as an event.
 */
import type { SpeechAudio, VoiceModelKind, VoiceProgress, VoiceSettings, VoiceStatus } from '../voice.js'
import { event, request, TASK_PAGES } from './operations.js'

/**
 * Check `ok` before reading the rest: a null `value`, which `speak` may give, is still a success.
 */
export type VoiceAnswer<Value> = { ok: true; value: Value } | { ok: false; error: string }
/**
 * Gives a refused call the shape of a failed one, so a page handles both with one check.
 */
const fromApp = <Values extends unknown[], Value>() =>
  request<Values, VoiceAnswer<Value>>({
    from: TASK_PAGES,
    refusal: { ok: false, error: '앱 화면에서만 쓸 수 있어요.' },
  })

/** Dictation and reading aloud. */
export const voice = {
  status: fromApp<[], VoiceStatus>(),
  setSettings: fromApp<[patch: Partial<VoiceSettings>], VoiceSettings>(),
  download: fromApp<[kind: VoiceModelKind], void>(),
  cancelDownload: fromApp<[kind: VoiceModelKind], void>(),
  remove: fromApp<[kind: VoiceModelKind], void>(),
  onProgress: event<VoiceProgress>(),
  micAccess: fromApp<[], boolean>(),
  /** 16 kHz, mono. */
  transcribe: fromApp<[pcm: Float32Array], string>(),
  speak: fromApp<[text: string, options?: { voice?: string; speed?: number }], SpeechAudio | null>(),
}
