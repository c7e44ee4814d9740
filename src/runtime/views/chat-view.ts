/*
 * Creates the hidden view of the chat page and connects it to the bridge, the event buffer and the
 * crash handling. Events pass through the buffer, which holds them back until the page has loaded.
 * The returned methods share the visibility and the pending save through this closure, and `load`
 * must run before the first events can be sent.
 */
import { themeColors } from '../../shared/theme.js'
import type { Rectangle } from '../../shell/shell.js'
import type { Services } from '../services.js'
import { createEventBuffer } from './event-buffer.js'
import { denyNavigation } from './navigation-guard.js'
import { reloadAfterCrash } from './reload-after-crash.js'
import { recordCrashes } from './view-diagnostics.js'

/** Shows the chat panel of one task. */
export function createChatView(
  services: Pick<Services, 'shell' | 'bridge' | 'pageFile' | 'preloadFile' | 'getTheme' | 'recordUrgent'>,
) {
  const { shell, bridge } = services
  const view = new shell.WebContentsView({
    webPreferences: { preload: services.preloadFile('app'), backgroundThrottling: false, focusOnNavigation: false },
  })
  const page = view.webContents
  bridge.registerPage(page, 'chat')
  view.setBackgroundColor(themeColors(services.getTheme().controlsResolved).background)
  view.setVisible(false)
  denyNavigation(page, (url) => void shell.shell.openExternal(url))
  let visible = false
  let saved = () => {}
  let onLoaded = () => {}
  // The arrow function looks up `onLoaded` at each call, so the buffer uses the one that `load`
  // sets later.
  const { send, isListening } = createEventBuffer(bridge, page, () => onLoaded())
  recordCrashes(page, 'chat', services.recordUrgent)
  reloadAfterCrash(page)

  const setChatVisible = (next: boolean) => {
    view.setVisible(next)
    // The page is told only about real changes, though `place` may run with the same value many
    // times.
    if (next === visible) return
    visible = next
    send('agent.onTaskCardVisibilityChanged', next)
  }

  return {
    view,
    page,
    send,
    setChatVisible,
    isVisible: () => visible,
    place(bounds: Rectangle, shown: boolean) {
      view.setBounds(bounds)
      setChatVisible(shown)
    },
    /** `sendFirstEvents` sends the first events after every load of the page. */
    load(sendFirstEvents: () => void): Promise<void> {
      // Set before the load starts, and kept for later reloads, which need the first events again.
      onLoaded = sendFirstEvents
      return page.loadFile(services.pageFile('chat')).catch((error) => {
        // A load that fails because the view was closed meanwhile is not worth a warning.
        if (!page.isDestroyed()) console.warn('[chat] 채팅 화면을 열지 못했어요:', error.message)
      })
    },
    /** Begins the page anew. One that is still loading begins anyway. */
    reload() {
      if (isListening() && !page.isDestroyed()) page.reload()
    },
    /** Requests the page to save its conversation; resolves once it has confirmed. */
    save: () =>
      new Promise<void>((resolve) => {
        // A page that isn't listening could not confirm, so the caller isn't kept waiting.
        if (!isListening() || page.isDestroyed()) return resolve()
        const savedBefore = saved
        // Saves that overlap are chained: if a second begins before the first is confirmed, one
        // confirmation resolves the first and then the second. The reset makes a further
        // confirmation do nothing.
        saved = () => {
          savedBefore()
          saved = () => {}
          resolve()
        }
        send('agent.onSaveRequest')
      }),
    saved: () => saved(),
  }
}

export type ChatView = ReturnType<typeof createChatView>
