import { askToLeave } from '../base/ask-to-leave.js'
import { singleFlight } from '../base/single-flight.js'
import { messageOf } from '../shared/message-of.js'
import type { ShellDialog, ShellWebContents, ShellWindow } from '../shell/shell.js'

type Words = Parameters<typeof askToLeave>[2]

const LEAVING: Words = { detail: '나가면 작성 중인 내용이 사라질 수 있어요.', leave: '나가기', stay: '머무르기' }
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
    window,
    dialog,
    isInUse,
    isPersonLeaving,
    notice,
  }: {
    window: ShellWindow
    dialog: Pick<ShellDialog, 'showMessageBox'>
    isInUse(): boolean
    /** The page is left for a person's click or key in it. */
    isPersonLeaving(): boolean
    notice(text: string): void
  },
) {
  let mayLeave = false
  /** How many navigations `go` follows. It asks about these itself. */
  let going = 0
  let newest: object | null = null
  /** Set while the page is asked whether it may close. */
  let endClosing: ((wantsToStay: boolean) => void) | null = null

  // Pressing twice opens one dialog.
  const confirm = singleFlight(async (words: Words) => {
    mayLeave = (await askToLeave(dialog, window, words)) && !page.isDestroyed()
    return mayLeave
  })

  async function leaveByClick() {
    if ((await confirm(LEAVING)) && !(await page.mainFrame.executeJavaScript(CLICK_LINK_AGAIN, true))) {
      notice('이제 나갈 수 있어요. 한 번 더 눌러 주세요.')
    }
  }

  // The page's question precedes its own navigation, so this is always the next one.
  page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) mayLeave = false
  })
  page.on('will-prevent-unload', (event) => {
    if (mayLeave) event.preventDefault()
    if (endClosing) endClosing(!mayLeave)
    else if (!mayLeave && !going && isPersonLeaving()) {
      leaveByClick().catch((error) => console.warn('[browser] 페이지를 떠날지 묻지 못했어요:', messageOf(error)))
    }
  })
  page.on('destroyed', () => endClosing?.(false))

  return {
    isInUse,
    /**
     * Navigates for a person who has used a button of the app. `start` resolves with null when the page asked to stay; if
     * she leaves all the same, it is called again. Null when the page is kept.
     */
    async go<Result>(start: () => Promise<Result | null>, words = LEAVING): Promise<Result | null> {
      const attempt = {}
      newest = attempt
      const navigate = () => {
        going += 1
        return start().finally(() => {
          going -= 1
        })
      }
      const result = await navigate()
      return result === null && (await confirm(words)) && newest === attempt ? navigate() : result
    },
    /** Asks the page, and the person if the page wants to stay. False when the page is kept. */
    mayClose: singleFlight(async () => {
      if (page.isDestroyed()) return true
      const wantsToStay = await new Promise<boolean>((resolve) => {
        endClosing = resolve
        setTimeout(() => resolve(isInUse()), CLOSE_MS)
        page.close({ waitForBeforeUnload: true })
      })
      endClosing = null
      return !wantsToStay || confirm(LEAVING)
    }),
  }
}

export type LeavingGuard = ReturnType<typeof guardLeaving>
