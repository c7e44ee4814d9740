import type { DevToolsSession } from './devtools-connection.js'

/**
 * Hides pages by minimising the browser's windows around them. A pop-up shares the window of its opener: there the page
 * shown last is the front tab, and the window is minimised only when all of its pages are hidden.
 */
export function createBrowserWindows(call: DevToolsSession['call']) {
  /** Ordered by their last change. */
  const pages = new Map<string, { windowId: Promise<number | null>; shown: boolean }>()
  let arranged = Promise.resolve()

  async function arrange(windowId: number | null) {
    let front: string | undefined
    for (const [targetId, page] of [...pages]) if (page.shown && (await page.windowId) === windowId) front = targetId
    await call('Browser.setWindowBounds', { windowId, bounds: { windowState: front ? 'normal' : 'minimized' } })
    if (front) await call('Target.activateTarget', { targetId: front })
  }

  return {
    add(targetId: string) {
      const windowId = call<{ windowId: number }>('Browser.getWindowForTarget', { targetId }).then(
        (found) => found.windowId,
        () => null,
      )
      pages.set(targetId, { windowId, shown: true })
    },
    remove: (targetId: string) => void pages.delete(targetId),
    setShown(targetId: string, shown: boolean) {
      const page = pages.get(targetId)
      if (!page) return arranged
      pages.delete(targetId)
      pages.set(targetId, { ...page, shown })
      // It fails only when the page is closed.
      arranged = arranged.then(async () => arrange(await page.windowId)).catch(() => {})
      return arranged
    },
  }
}

export type BrowserWindows = ReturnType<typeof createBrowserWindows>
