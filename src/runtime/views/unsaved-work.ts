import { withTimeout } from '../../base/with-timeout.js'
import type { ShellWebContents } from '../../shell/shell.js'

/** A page that doesn't answer in time can't be asked to save either. */
const ANSWER_MS = 1_000

/** Asks the page as a navigation would, without one: nothing is closed when the user then decides to stay. */
const ASK = `(() => {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  return !dispatchEvent(event) || event.returnValue !== ''
})()`

/** Whether a page would ask the user before it is left; null when it doesn't answer. */
export async function hasUnsavedWork(page: ShellWebContents): Promise<boolean | null> {
  if (page.isDestroyed()) return false
  return withTimeout(page.mainFrame.executeJavaScript(ASK), ANSWER_MS, 'late').then(
    (answer) => answer === true,
    () => null,
  )
}
