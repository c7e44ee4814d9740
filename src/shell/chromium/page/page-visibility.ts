import type { BrowserWindows } from '../browser/browser-windows.js'
import type { PageTarget } from './page-target.js'

/**
 * Hides a page along with its view, as Electron does: its `visibilityState` is "hidden", it gets no animation frames,
 * and its timers are throttled. Without `backgroundThrottling` it stays visible.
 */
export function createPageVisibility(page: PageTarget, windows: BrowserWindows, backgroundThrottling: boolean) {
  let shown = true
  let onShown: (() => void)[] = []
  let captures = 0
  /** The states last sent to the browser. */
  let visible = true
  let focused = true
  let applied = Promise.resolve()

  // A page with emulated focus counts as visible even in a minimised window.
  const emulateFocus = () => page.send('Emulation.setFocusEmulationEnabled', { enabled: focused })

  function update() {
    if (!backgroundThrottling) return applied
    applied = applied
      .then(async () => {
        const { targetId } = await page.opened
        // Not for a capture: its end would take the focus that the tool emulates.
        if (focused !== shown) {
          focused = shown
          emulateFocus()
        }
        if (visible === (shown || captures > 0)) return
        visible = !visible
        await windows.setShown(targetId, visible)
      })
      // The page never opened.
      .catch(() => {})
    return applied
  }

  page.opened.then(
    ({ targetId, session }) => {
      windows.add(targetId)
      session.onEnd(() => windows.remove(targetId))
      emulateFocus()
    },
    () => {},
  )

  return {
    setShown(next: boolean) {
      if (next === shown) return
      shown = next
      void update()
      if (!shown) return
      for (const listener of onShown) listener()
      onShown = []
    },
    /** Resolves when the user can see the page. */
    untilShown: () => new Promise<void>((resolve) => (shown ? resolve() : onShown.push(resolve))),
    /**
     * As in Electron, the capture of a hidden view fails unless a tool makes its page paint by emulated focus. The page is
     * visible during a capture.
     */
    async whilePainting<Result>(emulatesFocus: boolean, capture: () => Promise<Result>) {
      if (!shown && !emulatesFocus) {
        throw new Error('Current display surface not available for capture')
      }
      captures++
      try {
        await update()
        return await capture()
      } finally {
        captures--
        await update()
      }
    },
    /** Resolves when the latest change is applied. Only for a page that has been opened. */
    settled: () => applied,
  }
}
