/**
 * Returns whether a value has the form of a conversation, task or project id: letters, digits and hyphens, which are
 * always a safe file name.
 */
export function isTaskId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9-]+$/.test(value)
}

/** Base-36 milliseconds, a hyphen and six hex digits. */
export function newTaskId(now: number): string {
  const digits = Array.from(crypto.getRandomValues(new Uint8Array(3)), (byte) => byte.toString(16).padStart(2, '0'))
  return `${now.toString(36)}-${digits.join('')}`
}

declare const crypto: { getRandomValues(bytes: Uint8Array): Uint8Array }
