const NEWLINE = 0x0a
const LONGEST_LINE = 64 * 1024 * 1024

/**
 * Splits a stream into lines of text. Bytes are joined before they are decoded, so a character split between two chunks
 * stays whole. A line beyond the limit is dropped and reported to `onTooLong`.
 */
export function createLineSplitter(onLine: (line: string) => void, onTooLong: () => void, longest = LONGEST_LINE) {
  let pieces: Buffer[] = []
  let length = 0
  let skipping = false

  const keep = (piece: Buffer) => {
    if (skipping || piece.length === 0) return
    length += piece.length
    if (length <= longest) pieces.push(piece)
    else {
      skipping = true
      pieces = []
    }
  }

  return (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(NEWLINE); end >= 0; end = chunk.indexOf(NEWLINE, start)) {
      const piece = chunk.subarray(start, end)
      start = end + 1
      if (pieces.length === 0 && !skipping && piece.length <= longest) {
        onLine(piece.toString('utf8'))
        continue
      }
      keep(piece)
      const line = skipping ? null : Buffer.concat(pieces, length).toString('utf8')
      pieces = []
      length = 0
      skipping = false
      if (line === null) onTooLong()
      else onLine(line)
    }
    keep(chunk.subarray(start))
  }
}
