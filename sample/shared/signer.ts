import { createHmac, timingSafeEqual } from 'node:crypto'

/** Texts that carry what they say, signed, so that they still hold after the server has started again. */
export function createSigner(key: string, kind: string) {
  const signatureOf = (content: string) => createHmac('sha256', key).update(`${kind} ${content}`).digest()

  return {
    write(value: object) {
      const content = Buffer.from(JSON.stringify(value)).toString('base64url')
      return `${content}.${signatureOf(content).toString('base64url')}`
    },

    /** What a text says; null when it wasn't signed here for this use. */
    read<Value>(text: string): Value | null {
      const [content = '', signature = ''] = text.split('.')
      const given = Buffer.from(signature, 'base64url')
      const right = signatureOf(content)
      if (given.length !== right.length || !timingSafeEqual(given, right)) return null
      return JSON.parse(Buffer.from(content, 'base64url').toString()) as Value
    },
  }
}
