/**
 * Returns whether a value has the form of a conversation, task or project id: letters, digits and hyphens, which are
 * always a safe file name.
 */
export function isTaskId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9-]+$/.test(value)
}

/** Base-36 milliseconds, a hyphen and six hex digits. */
export function newTaskId(now: number = Date.now(), random: (bytes: Uint8Array) => Uint8Array = randomBytes): string {
  const digits = [...random(new Uint8Array(3))].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  return `${now.toString(36)}-${digits}`
}

declare const crypto: { getRandomValues(bytes: Uint8Array): Uint8Array }
const randomBytes = (bytes: Uint8Array) => crypto.getRandomValues(bytes)
