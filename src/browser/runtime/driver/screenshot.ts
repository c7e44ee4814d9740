import { capturePage, fitToWidth } from '../../../tools/capture.js'
import type { PageCommand } from './command.js'

/** A PNG in Base64. */
export async function screenshot(command: PageCommand) {
  command.check()
  const { page } = command
  // A hidden page is woken over the debugger. Behind a dialog it can't be attached, nor is there anything to wake.
  if (!page.info().dialog) await page.connect(command.signal)
  const image = await page.interruptible(capturePage(page.webContents))
  command.check()
  return fitToWidth(image).toPNG().toString('base64')
}
