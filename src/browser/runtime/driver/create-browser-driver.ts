import { STILL_LOADING } from '../../../tools/next-task.js'
import { leaveField } from '../../../tools/page-input.js'
import { messageNote, READ_MESSAGES, TAKE_MESSAGES } from '../../../tools/page-messages.js'
import type { CommandContext, CreateBrowserDriver } from '../tab-driver.js'
import { act, crossesDocuments } from './act.js'
import { createPageCommand, type PageCommand } from './command.js'
import { stopRendering } from './input.js'
import { untilLoaded } from './loading.js'
import { navigate } from './navigation.js'
import { hasCode } from './refusals.js'
import { screenshot } from './screenshot.js'
import { createPageSession } from './session.js'
import { createObserver } from './snapshot.js'

const CUT_SHORT =
  '\n(응답이 없어서 이 페이지의 스크립트를 끝냈어요. 비었거나 빠진 내용이 있으면 reload로 다시 불러오세요.)'

/** Reads and operates one tab's page over the DevTools protocol. */
export const createBrowserDriver: CreateBrowserDriver = (
  webContents,
  { onChange = () => {}, onPersonUse = () => {}, mayOpenPopup = () => true } = {},
) => {
  const page = createPageSession(webContents, { onChange, onPersonUse, mayOpenPopup })
  const observe = createObserver()
  let isFilling = false
  /** Since its last look. */
  let hasActed = false
  const untilSaved = () => leaveField(page).then(() => page.saved)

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
    watchDialogs: page.watchDialogs,
    navigate: (url, context) => run(context, (command) => navigate(command, url)),
    snapshot: (context, scope) =>
      run(context, async (command) => {
        const look = async () => ({ isLoading: await untilLoaded(command), snapshot: await observe(command, scope) })
        // After saving, many pages move on while they are read.
        const { isLoading, snapshot } = await look().catch((error: unknown) => {
          if (!hasCode(error, 'stale_ref')) throw error
          return look()
        })
        hasActed = false
        const messages = await command.readAll<unknown[]>(context.isReviewer ? READ_MESSAGES : TAKE_MESSAGES)
        const text = snapshot.text + messageNote(messages.flat()) + (isLoading ? STILL_LOADING : '')
        // The server may take its time with a download: the next look at the page reports it.
        return { ...snapshot, text: text + (page.isCutShort() ? CUT_SHORT : ''), ...page.takeStarted(context) }
      }),
    async act(args, context) {
      const wasFilling = isFilling
      isFilling = args.action === 'fill'
      // Code often reads what the last action has brought, and Enter chooses from it. After a choice, many forms draw their
      // other fields anew, and a button for the whole list would act on the old one. A list that is drawn anew during a
      // click gets it in another row, or not at all. A look has waited already.
      const isFirstField = isFilling && !wasFilling
      const isNextClick = args.action.startsWith('click') && hasActed
      const mayWait = !page.requests.isRestless && (isFirstField || isNextClick)
      hasActed = true
      if (mayWait || ['evaluate', 'press'].includes(args.action)) await run(context, untilLoaded)
      return run(context, (command) => act(command, args), !crossesDocuments(args))
    },
    screenshot: (context) =>
      run(context, async (command) => {
        await untilLoaded(command)
        hasActed = false
        return screenshot(command)
      }),
    ...page.person,
    rest() {
      void leaveField(page, true)
      stopRendering(page)
    },
    untilSaved,
    cancel: page.cancel,
    async close() {
      await untilSaved()
      page.cancel()
      page.dispose()
      if (!webContents.isDestroyed()) webContents.close({ waitForBeforeUnload: false })
    },
  }
}
