/**
 * Excel writes Korean lists in the older encoding, and its "Unicode text" in UTF-16. Returns null for what holds no text,
 * such as a picture.
 */
export function decodeText(bytes: Uint8Array): string | null {
  for (const encoding of ['utf-8', bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'euc-kr']) {
    try {
      // A text may be cut off in the middle of a letter.
      return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true })
    } catch {
      // Not in this one.
    }
  }
  return null
}
