import { capturePage, fitToWidth } from '../../../tools/capture.js'
import type { PageCommand } from './command.js'
import { hasCode } from './refusals.js'

/** A PNG in Base64. */
export async function screenshot(command: PageCommand) {
  command.check()
  const { page } = command
  // Only a hidden page is woken over the debugger. Behind a dialog it can't be attached, nor is there anything to wake.
  const connected = page.info().dialog ? undefined : page.connect(command.signal)
  await connected?.catch((error: unknown) => {
    if (!hasCode(error, 'debugger_unavailable')) throw error
  })
  const image = await page.interruptible(capturePage(page.webContents))
  command.check()
  return fitToWidth(image).toPNG().toString('base64')
}
