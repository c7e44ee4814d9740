import { fieldsOf } from '../../shared/read-value.js'
import { LANGUAGES, PAUSES, SPEEDS, VOICES, type VoiceSettings } from '../../shared/voice.js'

export const oneOf = <Value>(allowed: readonly Value[], value: unknown) => allowed.find((each) => each === value)

/** Keeps each field that holds an allowed value; the others get their defaults. */
export function sanitizeSettings(value: unknown): VoiceSettings {
  const { language, readAloud, voice, speed, pauseBeforeSend } = fieldsOf(value)
  return {
    language: oneOf(LANGUAGES, language) ?? 'auto',
    readAloud: readAloud === true,
    voice: oneOf(VOICES, voice) ?? 'F1',
    speed: oneOf(SPEEDS, speed) ?? 1,
    pauseBeforeSend: oneOf(PAUSES, pauseBeforeSend) ?? 0,
  }
}
