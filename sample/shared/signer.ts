import { createHmac, timingSafeEqual } from 'node:crypto'

/**
 * Creates and verifies signed tokens that contain their data, so that they stay valid after a restart of the server.
 */
export function createSigner(key: string, kind: string) {
  const signatureOf = (content: string) => createHmac('sha256', key).update(`${kind} ${content}`).digest()

  return {
    write(value: object) {
      const content = Buffer.from(JSON.stringify(value)).toString('base64url')
      return `${content}.${signatureOf(content).toString('base64url')}`
    },

    /** Returns a token's data, or null if it wasn't signed with this key for this purpose. */
    read<Value>(text: string): Value | null {
      const [content = '', signature = ''] = text.split('.')
      const given = Buffer.from(signature, 'base64url')
      const right = signatureOf(content)
      if (given.length !== right.length || !timingSafeEqual(given, right)) return null
      return JSON.parse(Buffer.from(content, 'base64url').toString()) as Value
    },
  }
}
