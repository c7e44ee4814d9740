import { withTimeout } from '../../../base/with-timeout.js'
import { capturePage, fitToWidth } from '../../../tools/capture.js'
import type { Command } from './command.js'
import { isVisible, whileDrawn } from './input.js'
import { refusal, unlessEnded } from './refusals.js'

const MAX_WIDTH = 1280
const CAPTURE_MS = 10_000
const VIEWPORT = '[scrollX, scrollY, innerWidth, innerHeight, devicePixelRatio]'

/** The shell has no picture of a hidden view; the page itself can draw one. */
const captureHidden = (command: Command) =>
  whileDrawn(command, async () => {
    const [x, y, width, height, ratio] = await command.read<[number, number, number, number, number]>(VIEWPORT)
    const clip = { x, y, width, height, scale: Math.min(1, MAX_WIDTH / (width * ratio)) }
    const picture = command.send('Page.captureScreenshot', { format: 'png', clip })
    return (await withTimeout(picture, CAPTURE_MS, 'no picture')).data
  })

/** A PNG in Base64. */
export async function screenshot(command: Command) {
  command.check()
  const { page } = command
  // A page that cannot be asked (behind a dialog, or held by another debugger) may still have a picture.
  if (!(await isVisible(command).catch(() => true))) {
    const png = await captureHidden(command).catch(unlessEnded)
    if (!png) throw refusal('capture_unavailable')
    return png
  }
  command.check()
  const image = await page.interruptible(capturePage(page.webContents, CAPTURE_MS))
  command.check()
  return fitToWidth(image, MAX_WIDTH).toPNG().toString('base64')
}
