/*
 * Reads PNG data into plain RGBA pixels, shrinks such pixels and writes them back as PNG. Decoding
 * walks the chunks, inflates the joined image data and restores the rows from top to bottom, since
 * a row may depend on the one above it. Encoding writes unfiltered RGBA rows whatever the source
 * had. Scaling works only on decoded pixels and returns a new bitmap.
 */
import { deflateSync, inflateSync } from 'node:zlib'

/** RGBA pixels. */
export interface Bitmap {
  width: number
  height: number
  data: Uint8Array
}

const START = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const TRUE_COLOUR = 2
const WITH_OPACITY = 6

/**
 * The CRC of each possible byte, lowest bit first, so that `checksum` can take a whole byte per
 * step. The unsigned shift keeps the sign bit from being copied down.
 */
const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, index) => {
  let value = index
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1
  return value
})
function checksum(data: Buffer) {
  let value = 0xffffffff
  for (const byte of data) value = CRC_TABLE[(value ^ byte) & 0xff]! ^ (value >>> 8)
  // XOR gives a signed number in JavaScript. The shift by 0 makes it unsigned, as `writeUInt32BE`
  // refuses negative values.
  return (value ^ 0xffffffff) >>> 0
}

/** The data of each chunk by type; empty for data that is no PNG. */
function chunksOf(png: Buffer) {
  const chunks = new Map<string, Buffer[]>()
  if (!png.subarray(0, START.length).equals(START)) return chunks
  // A chunk has 12 bytes besides its data: length, type and checksum, 4 each. A shorter rest ends
  // the walk.
  for (let at = START.length; at + 12 <= png.length; ) {
    const length = png.readUInt32BE(at)
    const kind = png.toString('latin1', at + 4, at + 8)
    // Image data may be split over several IDAT chunks, so their order is kept for joining.
    chunks.set(kind, [...(chunks.get(kind) ?? []), png.subarray(at + 8, at + 8 + length)])
    at += length + 12
  }
  return chunks
}

/** The Paeth predictor of PNG filter type 4. */
function paeth(left: number, up: number, corner: number) {
  // The estimate is left + up - corner, and these are its distances from each neighbour. With left
  // 10, up 20 and corner 12 it is 18; the distances are 8, 2 and 6, so up wins. Ties prefer left,
  // then up.
  const toLeft = Math.abs(up - corner)
  const toUp = Math.abs(left - corner)
  const toCorner = Math.abs(left + up - 2 * corner)
  if (toLeft <= toUp && toLeft <= toCorner) return left
  return toUp <= toCorner ? up : corner
}

/** Each byte of a row is stored as its difference from a value predicted from its neighbours. */
function undoFilter(kind: number, line: Uint8Array, above: Uint8Array, step: number) {
  if (kind === 0) return
  for (let at = 0; at < line.length; at++) {
    const left = at < step ? 0 : line[at - step]!
    const up = above[at]!
    let expected = left
    if (kind === 2) expected = up
    else if (kind === 3) expected = (left + up) >> 1
    else if (kind === 4) expected = paeth(left, up, at < step ? 0 : above[at - step]!)
    // Works in place, so `left` is already restored when the next pixel reads it. The array keeps
    // only the low 8 bits, which the format relies on: 250 + 10 becomes 4.
    line[at] = line[at]! + expected
  }
}

/** Decodes PNG files like the browser's screenshots: 8 bits per channel, not interlaced. Returns null for others. */
export function decodePng(png: Buffer): Bitmap | null {
  const chunks = chunksOf(png)
  const header = chunks.get('IHDR')?.[0]
  if (!header) return null
  const [width, height, depth, colours, interlaced] = [
    header.readUInt32BE(0),
    header.readUInt32BE(4),
    header[8],
    header[9],
    header[12],
  ]
  if (depth !== 8 || interlaced !== 0 || (colours !== TRUE_COLOUR && colours !== WITH_OPACITY)) return null
  const step = colours === WITH_OPACITY ? 4 : 3
  const packed = inflateSync(Buffer.concat(chunks.get('IDAT') ?? []))
  const data = new Uint8Array(width * height * 4)
  // The first row has nothing above it, which counts as zeros.
  let above: Buffer = Buffer.alloc(width * step)
  for (let y = 0; y < height; y++) {
    // One filter byte precedes each row: at 2 RGB pixels a row takes 7 bytes, so row 1 starts at
    // 7.
    const start = y * (width * step + 1)
    const line = packed.subarray(start + 1, start + 1 + width * step)
    undoFilter(packed[start]!, line, above, step)
    for (let x = 0; x < width; x++) {
      const to = (y * width + x) * 4
      for (let colour = 0; colour < 3; colour++) data[to + colour] = line[x * step + colour]!
      data[to + 3] = step === 4 ? line[x * step + 3]! : 255
    }
    // `line` is a view of `packed` that `undoFilter` has changed, so the next row sees restored
    // bytes.
    above = line
  }
  return { width, height, data }
}

export function encodePng({ width, height, data }: Bitmap): Buffer {
  // The extra byte of each row stays 0, which means no filter.
  const lines = Buffer.alloc(height * (width * 4 + 1))
  for (let y = 0; y < height; y++) lines.set(data.subarray(y * width * 4, (y + 1) * width * 4), y * (width * 4 + 1) + 1)
  const chunk = (kind: string, content: Buffer) => {
    // The checksum covers the type and the content, but not the length.
    const named = Buffer.concat([Buffer.from(kind, 'latin1'), content])
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
    length.writeUInt32BE(content.length)
    sum.writeUInt32BE(checksum(named))
    return Buffer.concat([length, named, sum])
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  // The three bytes left at 0 select the standard compression and filtering, and no interlacing.
  header.set([8, WITH_OPACITY], 8)
  return Buffer.concat([
    START,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(lines)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/** Each new pixel is the average of those that it covers, so that small text stays readable. */
export function scaleBitmap(from: Bitmap, width: number, height: number): Bitmap {
  const data = new Uint8Array(width * height * 4)
  const { data: source } = from
  let to = 0
  for (let y = 0; y < height; y++) {
    // Rounds outwards, so a source row on a border counts for both sides. From 5 rows to 2, the
    // first takes rows 0 to 2 and the second rows 2 to 4.
    const top = Math.floor((y * from.height) / height)
    const bottom = Math.max(top + 1, Math.ceil(((y + 1) * from.height) / height))
    for (let x = 0; x < width; x++) {
      const left = Math.floor((x * from.width) / width)
      const right = Math.max(left + 1, Math.ceil(((x + 1) * from.width) / width))
      let [red, green, blue, opacity] = [0, 0, 0, 0]
      for (let row = top; row < bottom; row++) {
        const end = (row * from.width + right) * 4
        for (let at = (row * from.width + left) * 4; at < end; at += 4) {
          red += source[at]!
          green += source[at + 1]!
          blue += source[at + 2]!
          opacity += source[at + 3]!
        }
      }
      const count = (bottom - top) * (right - left)
      // Storing cuts off the fraction, so adding 0.5 rounds to the nearest value. The largest sum,
      // 255.5, still becomes 255.
      data[to++] = red / count + 0.5
      data[to++] = green / count + 0.5
      data[to++] = blue / count + 0.5
      data[to++] = opacity / count + 0.5
    }
  }
  return { width, height, data }
}
