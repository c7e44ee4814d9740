import { withTimeout } from '../../../base/with-timeout.js'
import { capturePage, fitToWidth, SHOT_MAX_WIDTH } from '../../../tools/capture.js'
import type { PageCommand } from './command.js'
import { hasCode } from './refusals.js'

/** A page that computes doesn't return its width, but has a picture. */
const WIDTH_MS = 2_000

export async function screenshot(command: PageCommand) {
  command.check()
  const { page } = command
  // Only a hidden page is woken over the debugger. Behind a dialog it can't be attached, nor is there anything to wake.
  const connected = page.info().dialog ? undefined : page.connect(command.signal)
  await connected?.catch((error: unknown) => {
    if (!hasCode(error, 'debugger_unavailable')) throw error
  })
  const picture = await page.interruptible(capturePage(page.webContents))
  const pageWidth = await withTimeout(command.read<number>('innerWidth'), WIDTH_MS, '').catch(() => 0)
  command.check()
  const image = fitToWidth(picture, Math.min(pageWidth || SHOT_MAX_WIDTH, SHOT_MAX_WIDTH))
  const cssPerPixel = pageWidth ? pageWidth / image.getSize().width : undefined
  return { png: image.toPNG().toString('base64'), cssPerPixel }
}
