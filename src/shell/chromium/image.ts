import { readFileSync } from 'node:fs'
import type { ShellImage } from '../shell.js'

const PNG_START = Buffer.from([0x89, 0x50, 0x4e, 0x47])

/** Wraps a PNG picture. Anything else counts as empty. */
export function createImage(data: Buffer): ShellImage {
  const isPng = data.length > 24 && data.subarray(0, 4).equals(PNG_START)
  return {
    toPNG: () => (isPng ? data : Buffer.alloc(0)),
    toDataURL: () => `data:image/png;base64,${isPng ? data.toString('base64') : ''}`,
    isEmpty: () => !isPng,
    getSize: () => (isPng ? { width: data.readUInt32BE(16), height: data.readUInt32BE(20) } : { width: 0, height: 0 }),
  }
}

export const nativeImage = {
  createFromBuffer: createImage,
  createFromPath(path: string) {
    try {
      return createImage(readFileSync(path))
    } catch {
      return createImage(Buffer.alloc(0))
    }
  },
}
