import { readFileSync } from 'node:fs'
import type { ShellImage } from '../shell.js'
import { type Bitmap, decodePng, encodePng, scaleBitmap } from './png.js'

const EMPTY = Buffer.alloc(0)

/** Wraps a PNG picture. Anything else counts as empty. */
export function createImage(data: Buffer): ShellImage {
  // Decoded on first use: most pictures are passed on unchanged.
  let bitmap: Bitmap | null | undefined
  const pixels = () => {
    bitmap ??= decodePng(data)
    return bitmap
  }
  const isPng = data.length > 24 && data.toString('latin1', 1, 4) === 'PNG'
  const size = isPng ? { width: data.readUInt32BE(16), height: data.readUInt32BE(20) } : { width: 0, height: 0 }
  return {
    toPNG: () => (isPng ? data : EMPTY),
    isEmpty: () => !isPng,
    getSize: () => ({ ...size }),
    resize(wanted) {
      const source = pixels()
      if (!source) return createImage(EMPTY)
      const width = wanted.width ?? (wanted.height! * size.width) / size.height
      const height = wanted.height ?? (wanted.width! * size.height) / size.width
      return createImage(
        encodePng(scaleBitmap(source, Math.max(1, Math.round(width)), Math.max(1, Math.round(height)))),
      )
    },
  }
}

export const nativeImage = {
  createFromPath(path: string) {
    try {
      return createImage(readFileSync(path))
    } catch {
      return createImage(EMPTY)
    }
  },
}
