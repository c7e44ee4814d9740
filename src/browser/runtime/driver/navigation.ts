import { leaveField } from '../../../tools/page-input.js'
import { adviceFor, followLoad, KEPT_BY_PAGE } from '../../../tools/page-load.js'
import { browserUrl } from '../search-url.js'
import type { Arrival } from '../tab-driver.js'
import type { PageCommand } from './command.js'
import { untilLoaded } from './loading.js'
import { hasCode, refusal } from './refusals.js'

const BLANK = 'about:blank'
/**
 * From the command's beginning, and less than its own limit. A page that is there by then counts as loaded, whatever
 * picture is still missing.
 */
const LOAD_MS = 25_000

/** Loads for the agent need the debugger from the start: it reports no dialog that was opened before it was attached. */
async function prepare(command: PageCommand) {
  const { page, isUsers, signal } = command
  const left = leaveField(page)
  const { saved } = page
  await left
  if (isUsers) {
    page.saved = undefined
    return
  }
  const { webContents } = page
  // A page can't be debugged before it has a document.
  if (!webContents.getURL()) await webContents.loadURL(BLANK)
  await page.connect(signal).catch((error: unknown) => {
    if (!hasCode(error, 'tab_crashed')) throw error
  })
  if (!saved) return
  await saved
  if (!page.requests.isRestless) await untilLoaded(command).catch(command.check)
  // The user has gone on in this tab meanwhile.
  if (page.saved !== saved || page.person.hasTyped()) throw refusal('tab_in_use')
  page.saved = undefined
}

type Start = Parameters<typeof followLoad>[1]

async function load(command: PageCommand, late: AbortSignal, start: Start, isStep = false): Promise<Arrival> {
  const { page, signal, untilShown } = command
  command.check()
  const limit = AbortSignal.any([signal, late])
  const end = await page
    .interruptible(followLoad(page.webContents, start, { signal: limit, untilShown, isStep }), signal)
    .catch((error: unknown) => {
      command.check()
      // The page can't finish loading until its dialog is answered.
      if (hasCode(error, 'dialog_open')) return 'arrived' as const
      throw error
    })
  command.check()
  const { download } = page.takeStarted()
  if (end === 'stayed') throw refusal('unsaved_input', KEPT_BY_PAGE)
  if (end === 'no-page' && (download || command.isUsers)) return { hasPage: false, ...(download && { download }) }
  if (end === 'stopped') {
    // The user's own load goes on, as in any browser.
    if (!command.isUsers) page.webContents.stop()
    throw refusal('page_silent')
  }
  if (end !== 'arrived') throw refusal('navigation_failed', end === 'no-page' ? undefined : adviceFor(end.failure))
  return { hasPage: true }
}

export async function navigate(command: PageCommand, url: string) {
  const { page } = command
  const isFirst = !page.webContents.getURL()
  const late = AbortSignal.timeout(LOAD_MS)
  await prepare(command)
  page.resetStarted()
  const arrival = await load(command, late, () => page.webContents.loadURL(browserUrl(url)))
  if (isFirst && !command.isUsers) page.webContents.navigationHistory.clear()
  return arrival
}

export async function history(command: PageCommand, move: 'back' | 'forward' | 'reload') {
  const { webContents, info } = command.page
  const past = webContents.navigationHistory
  if ((move === 'back' && !past.canGoBack()) || (move === 'forward' && !past.canGoForward())) {
    throw refusal('navigation_failed')
  }
  const late = AbortSignal.timeout(LOAD_MS)
  await prepare(command)
  command.willChange()
  const steps = { back: () => past.goBack(), forward: () => past.goForward(), reload: () => webContents.reload() }
  await load(command, late, () => void steps[move](), move !== 'reload')
  return info()
}
