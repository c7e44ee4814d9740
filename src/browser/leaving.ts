import { singleFlight } from '../base/single-flight.js'
import { messageOf } from '../shared/message-of.js'
import type { ShellWebContents } from '../shell/shell.js'

/** A page that doesn't say by then whether it may close is closed, unless a person has typed or clicked in it. */
const CLOSE_MS = 2_000
/** The platform doesn't tell where the page was going, but a clicked link keeps the focus. */
const CLICK_LINK_AGAIN = `{
  const link = document.activeElement?.closest('a[href]')
  link?.click()
  Boolean(link)
}`

/** Lets a person decide when a page with unsaved input asks not to be left. Without her, such a page stays. */
export function guardLeaving(
  page: ShellWebContents,
  {
    ask,
    isInUse,
    isPersonLeaving,
    onAllowed,
  }: {
    /** Resolves with true when the person wants to leave. */
    ask(): Promise<boolean>
    isInUse(): boolean
    /** The page is left for a person's click or key in it. */
    isPersonLeaving(): boolean
    /** The person may leave now, but must repeat what she has done. */
    onAllowed(): void
  },
) {
  let mayLeave = false
  /** Set while the page is asked whether it may close. */
  let endClosing: ((wantsToStay: boolean) => void) | null = null

  // Pressing twice opens one dialog.
  const confirm = singleFlight(async () => {
    mayLeave = (await ask()) && !page.isDestroyed()
    return mayLeave
  })

  async function leaveByClick() {
    if ((await confirm()) && !(await page.executeJavaScript(CLICK_LINK_AGAIN, true))) onAllowed()
  }

  // The page's question precedes its own navigation, so this is always the next one.
  page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) mayLeave = false
  })
  page.on('will-prevent-unload', (event) => {
    if (mayLeave) event.preventDefault()
    if (endClosing) endClosing(!mayLeave)
    else if (!mayLeave && isPersonLeaving()) {
      leaveByClick().catch((error) => console.warn('[browser] 페이지를 떠날지 묻지 못했어요:', messageOf(error)))
    }
  })
  page.on('destroyed', () => endClosing?.(false))

  return {
    isInUse,
    confirm,
    /** Asks the page, and the person if the page wants to stay. False when the page is kept. */
    mayClose: singleFlight(async () => {
      if (page.isDestroyed()) return true
      const wantsToStay = await new Promise<boolean>((resolve) => {
        endClosing = resolve
        setTimeout(() => resolve(isInUse()), CLOSE_MS)
        page.close({ waitForBeforeUnload: true })
      })
      endClosing = null
      return !wantsToStay || confirm()
    }),
  }
}

export type LeavingGuard = ReturnType<typeof guardLeaving>
