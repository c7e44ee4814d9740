import { browserUrl } from '../search-url.js'
import type { PageCommand } from './command.js'
import { endsCommand, hasCode, refusal } from './refusals.js'

const ABORTED_LOAD = -3

/** A page that opens a dialog while it loads counts as loaded: it cannot finish until the dialog is answered. */
async function untilLoaded(command: PageCommand, load: () => Promise<void>) {
  command.check()
  await command.page.interruptible(load()).catch((error: unknown) => {
    command.check()
    if (!hasCode(error, 'dialog_open')) throw endsCommand(error) ? error : refusal('navigation_failed')
  })
  command.check()
}

export const navigate = (command: PageCommand, url: string) =>
  untilLoaded(command, async () => command.page.webContents.loadURL(browserUrl(url)))

export async function history(command: PageCommand, move: 'back' | 'forward' | 'reload') {
  const { webContents, info } = command.page
  const past = webContents.navigationHistory
  if ((move === 'back' && !past.canGoBack()) || (move === 'forward' && !past.canGoForward())) {
    throw refusal('navigation_failed')
  }
  command.willChange()
  let stopListening = () => {}
  const load = () =>
    new Promise<void>((resolve, reject) => {
      const onLoad = () => resolve()
      const onInPage = (_: unknown, _url: string, isMainFrame: boolean) => isMainFrame && resolve()
      const onFailure = (_: unknown, code: number, description: string, _url: string, isMainFrame: boolean) =>
        isMainFrame && code !== ABORTED_LOAD && reject(new Error(description))
      const onAbort = () => reject(refusal('execution_canceled'))
      webContents.on('did-finish-load', onLoad)
      webContents.on('did-navigate-in-page', onInPage)
      webContents.on('did-fail-load', onFailure)
      command.signal.addEventListener('abort', onAbort)
      stopListening = () => {
        webContents.removeListener('did-finish-load', onLoad)
        webContents.removeListener('did-navigate-in-page', onInPage)
        webContents.removeListener('did-fail-load', onFailure)
        command.signal.removeEventListener('abort', onAbort)
      }
      if (move === 'back') past.goBack()
      else if (move === 'forward') past.goForward()
      else webContents.reload()
    })
  await untilLoaded(command, load).finally(() => stopListening())
  return info()
}
