import { capturePage, fitToWidth } from '../../../tools/capture.js'
import type { PageCommand } from './command.js'

/** A PNG in Base64. */
export async function screenshot(command: PageCommand) {
  command.check()
  const { page } = command
  const image = await page.interruptible(capturePage(page.webContents))
  command.check()
  return fitToWidth(image).toPNG().toString('base64')
}
