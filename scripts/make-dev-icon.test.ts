/*
 * Checks the generated images by comparing decoded pixels at chosen points, so PNG compression
 * plays no part. One test derives the development icon again and compares it with the committed
 * file, and the other writes the Store logos into a temporary folder.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { expect, test } from 'vitest'
import { makeFolder } from '../test/support/release-rig.js'
import { makeDevIcon } from './make-dev-icon.js'
import { APP_ROOT } from './tooling.js'
import { writeStoreLogos } from './windows-store/assets.js'

const read = (...path: string[]) => PNG.sync.read(readFileSync(join(...path)))
/**
 * Four bytes a pixel, row by row: (40, 75) in an image 310 wide starts at byte (75 * 310 + 40) * 4
 * = 93160.
 */
const pixel = ({ data, width }: PNG, x: number, y: number) => [...data.subarray((y * width + x) * 4).subarray(0, 4)]

test('the development icon in the repository is the app icon, white on black', () => {
  const { icon } = makeDevIcon(readFileSync(join(APP_ROOT, 'build/icon.png')))
  expect(icon.data.equals(read(APP_ROOT, 'build/icon-dev.png').data)).toBe(true)
  expect([pixel(icon, 512, 50)[3], pixel(icon, 512, 300), pixel(icon, 512, 505)]).toEqual([
    0,
    [0, 0, 0, 255],
    [255, 255, 255, 255],
  ])
})

test('the wide Store logo holds the square one in its middle', () => {
  const { folder } = makeFolder()
  writeStoreLogos(folder)
  const [wide, square] = [read(folder, 'Wide310x150Logo.png'), read(folder, 'Square150x150Logo.png')]
  expect([wide.width, wide.height, pixel(wide, 40, 75)[3]]).toEqual([310, 150, 0])
  // The square logo starts at x = (310 - 150) / 2 = 80, so its column 75 is column 155 here.
  expect(pixel(wide, 155, 52)).toEqual(pixel(square, 75, 52))
  expect(pixel(square, 75, 52)).toEqual(pixel(read(APP_ROOT, 'build/icon.png'), 512, 358))
})
