/** Reads the width and height in pixels from the header of a PNG or JPEG; null for other files. */
export function pictureSize(bytes: Buffer): [width: number, height: number] | null {
  if (bytes.length >= 24 && bytes.toString('latin1', 0, 4) === '\x89PNG') {
    return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
  }
  if (bytes[0] !== 0xff || bytes[1] !== 0xd8) return null
  for (let at = 2; at + 9 <= bytes.length; ) {
    const marker = bytes[at + 1]!
    // Cameras leave stray and fill bytes between segments, which decoders skip too.
    if (bytes[at] !== 0xff || marker === 0xff || marker === 0) at += 1
    else if (marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)]
    } else at += 2 + bytes.readUInt16BE(at + 2)
  }
  return null
}
