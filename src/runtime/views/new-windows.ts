import { isWebAddress } from '../../shared/web-rules.js'
import type { ShellWebContents } from '../../shell/shell.js'

/** How long a click permits new windows. */
const CLICK_MS = 5_000
/** The shop's own page may open several for one click, such as the invoices of all orders that are ticked. */
const WINDOWS_PER_CLICK = 20
/** Without a click, a page may open one window in this time: scripts of others run in the shop's pages, too. */
const UNASKED_MS = 5_000
const IS_FOCUS_IN_FRAME = `{
  let active = document.activeElement
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement
  active instanceof HTMLIFrameElement
}`

const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin : null)

/**
 * Sends the new windows of a remote page to the system browser. An embedded frame of another site gets one only for a
 * click. The platform identifies the requesting frame only by its referrer, which it can omit but not forge.
 */
export function openNewWindowsOutside(page: ShellWebContents, openExternal: (url: string) => void) {
  const isOwn = (url: string) => originOf(url) === originOf(page.getURL())
  let hasForeignFrame = false
  let clickedAt = Number.NEGATIVE_INFINITY
  let openedForClick = 0
  let openedAt = Number.NEGATIVE_INFINITY

  function noteClick() {
    clickedAt = performance.now()
    openedForClick = 0
  }

  page.on('did-navigate', () => {
    hasForeignFrame = false
  })
  for (const event of ['will-frame-navigate', 'will-redirect'] as const) {
    page.on(event, ({ url, isMainFrame }) => {
      hasForeignFrame ||= !isMainFrame && !isOwn(url)
    })
  }
  page.on('before-mouse-event', (_event, { type }) => {
    if (type === 'mouseDown') noteClick()
  })
  page.on('before-input-event', (_event, { type, key }) => {
    if (type === 'keyDown' && (key === 'Enter' || key === ' ')) noteClick()
  })

  function openOnce(url: string, needsClick: boolean) {
    const now = performance.now()
    if (now - clickedAt > CLICK_MS && (needsClick || now - openedAt < UNASKED_MS)) return
    openedForClick += 1
    if (needsClick || openedForClick === WINDOWS_PER_CLICK) clickedAt = Number.NEGATIVE_INFINITY
    openedAt = now
    openExternal(url)
  }

  async function open(url: string, referrer: string) {
    if (referrer ? isOwn(referrer) : !hasForeignFrame) openOnce(url, false)
    // A click on the page around the frame permits nothing to the frame.
    else if (!referrer || (await page.mainFrame.executeJavaScript(IS_FOCUS_IN_FRAME).catch(() => false)))
      openOnce(url, true)
  }

  page.setWindowOpenHandler(({ url, referrer }) => {
    if (isWebAddress(url)) void open(url, referrer.url)
    return { action: 'deny' }
  })
}
