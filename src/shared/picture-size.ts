const PNG = 0x89504e47
/** At the ninth byte, and then the kind: "VP8X", "VP8 " or "VP8L". */
const WEBP = 0x57454250
const [EXTENDED, LOSSY] = [0x56503858, 0x56503820]

/** Reads the width and height in pixels from the header of a PNG, JPEG or WebP; null for other files. */
export function pictureSize(bytes: Uint8Array): [width: number, height: number] | null {
  const head = new DataView(Uint8Array.from({ length: 30 }, (_, at) => bytes[at] ?? 0).buffer)
  if (head.getUint32(0) === PNG) return [head.getUint32(16), head.getUint32(20)]
  if (head.getUint32(8) === WEBP) {
    const little = (at: number) => head.getUint32(at, true)
    if (head.getUint32(12) === EXTENDED) return [(little(24) & 0xffffff) + 1, (little(26) >>> 8) + 1]
    if (head.getUint32(12) === LOSSY) return [little(26) & 0x3fff, (little(26) >>> 16) & 0x3fff]
    return [(little(21) & 0x3fff) + 1, ((little(21) >>> 14) & 0x3fff) + 1]
  }
  if (head.getUint16(0) !== 0xffd8) return null
  const short = (at: number) => (bytes[at]! << 8) | bytes[at + 1]!
  for (let at = 2; at + 9 <= bytes.length; ) {
    const marker = bytes[at + 1]!
    // Cameras leave stray and fill bytes between segments, which decoders skip too.
    if (bytes[at] !== 0xff || marker === 0xff || marker === 0) at += 1
    else if (marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker)) return [short(at + 7), short(at + 5)]
    else at += 2 + short(at + 2)
  }
  return null
}
