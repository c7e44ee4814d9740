import type { CommandContext, CreateBrowserDriver } from '../tab-driver.js'
import { act, crossesDocuments } from './act.js'
import { createPageCommand, type PageCommand } from './command.js'
import { stopRendering } from './input.js'
import { navigate } from './navigation.js'
import { screenshot } from './screenshot.js'
import { createPageSession } from './session.js'
import { createObserver } from './snapshot.js'

/** Reads and operates one tab's page over the DevTools protocol. */
export const createBrowserDriver: CreateBrowserDriver = (
  webContents,
  { onChange = () => {}, onPersonWrite = () => {} } = {},
) => {
  const page = createPageSession(webContents, onChange, onPersonWrite)
  const observe = createObserver()

  async function run<Result>(
    context: CommandContext,
    work: (command: PageCommand) => Promise<Result>,
    guarded = false,
  ) {
    // The debugger's detachment after a cancelled command counts as a new document, and must not affect this command.
    await page.settled()
    const command = createPageCommand(page, context, { guarded })
    // A page that never responds would block the command, and every one queued behind it, forever.
    const release = () => page.release(context.signal)
    context.signal.addEventListener('abort', release)
    return work(command).finally(() => {
      context.signal.removeEventListener('abort', release)
      command.dispose()
    })
  }

  return {
    webContents,
    info: page.info,
    navigate: (url, context) => run(context, (command) => navigate(command, url)),
    // The server may take its time with a download: the next look at the page reports it.
    snapshot: (context, scope) =>
      run(context, async (command) => ({ ...(await observe(command, scope)), ...page.takeStarted() })),
    act: (args, context) => run(context, (command) => act({ command, observe }, args), !crossesDocuments(args)),
    screenshot: (context) => run(context, screenshot),
    ...page.person,
    rest: () => stopRendering(page),
    cancel: page.cancel,
    close() {
      page.cancel()
      page.dispose()
      if (!webContents.isDestroyed()) webContents.close({ waitForBeforeUnload: false })
    },
  }
}
