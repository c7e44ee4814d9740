// Derives build/icon-dev.png from build/icon.png: the same shape, white on black.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { APP_ROOT } from './tooling.js'

/** Turns slight noise in the background and in the letters into pure black and white. */
const MARGIN = 8

export function makeDevIcon(appIcon: Buffer) {
  const icon = PNG.sync.read(appIcon)
  const { data } = icon
  let background = 1
  let letters = 255
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] !== 255) continue
    background = Math.max(background, data[at]!)
    letters = Math.min(letters, data[at]!)
  }
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] === 0) continue
    const share = (background - MARGIN - data[at]!) / (background - letters - 2 * MARGIN)
    data.fill(Math.round(255 * Math.min(1, Math.max(0, share))), at, at + 3)
  }
  return { icon, background, letters }
}

export function main() {
  const { icon, background, letters } = makeDevIcon(readFileSync(join(APP_ROOT, 'build/icon.png')))
  const path = join(APP_ROOT, 'build/icon-dev.png')
  writeFileSync(path, PNG.sync.write(icon))
  console.log(`wrote ${path} ${icon.width}x${icon.height} bgR=${background} textR=${letters}`)
}
