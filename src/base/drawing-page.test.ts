/*
 * Runs scripts and conversions in the hidden page and checks what comes back. The first test
 * collects garbage while a page is busy; the second compares the sizes of the JPEG pieces with the
 * limits in `convertToJpeg`, then reads pixels back through `runInDrawingPage`.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { openShell } from '../../test/support/open-shell.js'
import { asTakenUpright, drawPicture } from '../../test/support/pictures.js'
import { pictureSize } from '../shared/picture-size.js'
import { convertToJpeg, runInDrawingPage } from './drawing-page.js'

test('a picture is drawn to its end, however long that takes', async () => {
  // Only optimised code lets go of an object as soon as it may.
  for (const flag of ['--always-turbofan', `--turbo-filter=${runInDrawingPage.name}`, '--expose-gc']) {
    setFlagsFromString(flag)
  }
  // `--expose-gc` affects only contexts created after it is set, so `gc` comes from a new one.
  const collectGarbage: () => void = runInNewContext('gc')
  const { shell } = await openShell(undefined, { keepsViews: false })
  // Collects about twenty times while the script waits for its second.
  const cleaning = setInterval(collectGarbage, 50)
  const drawing = runInDrawingPage(shell, `new Promise((done) => setTimeout(done, 1_000, 'drawn'))`)
  expect(await drawing.finally(() => clearInterval(cleaning))).toBe('drawn')
})

test('a picture becomes as large as models see it, upright, and in readable pieces if it is long', async () => {
  const { shell } = await openShell()
  const sizes = async (picture: Buffer) => (await convertToJpeg(shell, picture)).map(pictureSize)
  const half = 'context.fillRect(0, 0, canvas.width / 2, canvas.height)'

  // Upright it is 3000 by 4000, and 1600 / 4000 gives a scale of 0.4.
  expect(await sizes(asTakenUpright(await drawPicture(shell, [4000, 3000], half, 'image/jpeg')))).toEqual([
    [1200, 1600],
  ])
  // 3100 exceeds three times 860, so it is cut, unscaled: 0 to 1500, 1400 to 2900, 2800 to 3100.
  // The next picture is halved, so its pieces start every 2800 source pixels, and the eighth has
  // only 400 left.
  expect(await sizes(await drawPicture(shell, [860, 3100], half))).toEqual([
    [860, 1500],
    [860, 1500],
    [860, 300],
  ])
  // A page for screens of double density.
  expect(await sizes(await drawPicture(shell, [2000, 20_000], half))).toEqual([
    ...Array(7).fill([1000, 1500]),
    [1000, 200],
  ])
  // A signature without an image can't be decoded, which yields no pieces instead of an error.
  expect(await sizes(Buffer.from('GIF89a'))).toEqual([])

  // JPEG has no transparency: without the white background, pixels left transparent would turn
  // black. The samples lie in the middle of each half.
  const [logo] = await convertToJpeg(shell, await drawPicture(shell, [40, 40], half))
  const colours = `createImageBitmap(new Blob([Uint8Array.fromBase64('${logo!.toString('base64')}')])).then((source) => {
    const context = new OffscreenCanvas(40, 40).getContext('2d')
    context.drawImage(source, 0, 0)
    return [10, 30].map((x) => context.getImageData(x, 20, 1, 1).data[0])
  })`
  expect(await runInDrawingPage(shell, colours)).toEqual([0, 255])
})
