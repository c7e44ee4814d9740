import type { PageTarget } from './page-target.js'

type OpenHandler = (details: { url: string }) => { action: 'deny' }

/** Tells the app's handler where a page wants to open a window. The window itself is refused elsewhere. */
export function createPopupRequests(page: PageTarget) {
  let handler: OpenHandler | null = null

  page.on<{ url: string }>('Page.windowOpen', ({ url }) => handler?.({ url }))
  // A link opened with Ctrl, Shift or the middle button.
  page.on<{ url: string; disposition: string }>('Page.frameRequestedNavigation', ({ url, disposition }) => {
    if (disposition === 'newTab' || disposition === 'newWindow') handler?.({ url })
  })

  return {
    setHandler(next: OpenHandler) {
      handler = next
    },
  }
}
