import { askToLeave } from '../../base/ask-to-leave.js'
import { singleFlight } from '../../base/single-flight.js'
import type { ShellDialog, ShellWebContents, ShellWindow } from '../../shell/shell.js'

/** A navigation that the user has started outside of the page, with a button of the app for example. */
interface Leaving {
  go(): unknown
  /** What becomes of unsaved work. */
  detail: string
  button: string
}

/**
 * Leaves the web app's page for the user. When a page with unsaved work prevents that, the user is asked. Any other
 * navigation away from such a page is cancelled without a question.
 */
export function createLeaveForUser(
  page: ShellWebContents,
  window: ShellWindow,
  dialog: Pick<ShellDialog, 'showMessageBox'>,
) {
  let requested: Leaving | null = null
  let confirmed = false

  // Pressing twice opens one dialog.
  const ask = singleFlight(async ({ go, detail, button }: Leaving) => {
    const mayLeave = await askToLeave(dialog, window, { detail, leave: button })
    if (!mayLeave || page.isDestroyed()) return
    confirmed = true
    go()
  })

  // `will-prevent-unload` precedes its own navigation, so this is always the next one.
  page.on('did-start-navigation', () => {
    requested = null
    confirmed = false
  })
  page.on('will-prevent-unload', (event) => {
    const [asked, answered] = [requested, confirmed]
    requested = null
    confirmed = false
    if (answered) event.preventDefault()
    else if (asked) ask(asked).catch((error) => console.warn('[webview] 떠날지 묻지 못했어요:', error.message))
  })

  return function leave(leaving: Leaving) {
    requested = leaving
    leaving.go()
  }
}
