// Draws the four Store logos from the app icon, into the folder where the packager expects them.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { APP_ROOT } from '../tooling.js'

const LOGOS = {
  'StoreLogo.png': [50, 50],
  'Square44x44Logo.png': [44, 44],
  'Square150x150Logo.png': [150, 150],
  'Wide310x150Logo.png': [310, 150],
} as const

/** The Catmull-Rom curve. */
const cubic = (x: number) => (x < 1 ? 1.5 * x ** 3 - 2.5 * x ** 2 + 1 : -0.5 * x ** 3 + 2.5 * x ** 2 - 4 * x + 2)

/** For each pixel of a shrunk line: the source pixels that make it, with weights that add up to 1. */
function weightsFor(from: number, to: number) {
  const scale = from / to
  return Array.from({ length: to }, (_, target) => {
    const near = Array.from({ length: from }, (_, at) => ({
      at,
      distance: Math.abs((at + 0.5) / scale - target - 0.5),
    }))
      .filter(({ distance }) => distance < 2)
      .map(({ at, distance }) => ({ at, weight: cubic(distance) }))
    const total = near.reduce((sum, { weight }) => sum + weight, 0)
    return near.map(({ at, weight }) => ({ at, weight: weight / total }))
  })
}

function drawLogo(icon: PNG, width: number, height: number) {
  const logo = new PNG({ width, height })
  const side = Math.min(width, height)
  const weights = weightsFor(icon.width, side)
  for (const [y, rows] of weights.entries()) {
    for (const [x, columns] of weights.entries()) {
      // Colours count by their alpha, so that the transparent surroundings leave no dark rim.
      let [red, green, blue, alpha] = [0, 0, 0, 0]
      for (const row of rows) {
        for (const column of columns) {
          const at = (row.at * icon.width + column.at) * 4
          const share = row.weight * column.weight * icon.data[at + 3]!
          red += share * icon.data[at]!
          green += share * icon.data[at + 1]!
          blue += share * icon.data[at + 2]!
          alpha += share
        }
      }
      const pixel = Uint8ClampedArray.of(red / alpha, green / alpha, blue / alpha, alpha)
      logo.data.set(pixel, (y * width + (width - side) / 2 + x) * 4)
    }
  }
  return PNG.sync.write(logo)
}

export function writeStoreLogos(folder = join(APP_ROOT, 'build/appx')) {
  const icon = PNG.sync.read(readFileSync(join(APP_ROOT, 'build/icon.png')))
  mkdirSync(folder, { recursive: true })
  for (const [name, [width, height]] of Object.entries(LOGOS))
    writeFileSync(join(folder, name), drawLogo(icon, width, height))
}

export const main = () => writeStoreLogos()
