import type { EventName, EventPayload } from '../../shared/bridge/tables.js'
import { themeColors } from '../../shared/theme.js'
import type { Rectangle } from '../../shell/shell.js'
import type { Services } from '../services.js'
import { denyNavigation } from './product-guard.js'
import { reloadAfterCrash } from './reload-after-crash.js'
import { recordCrashes } from './view-troubles.js'

/** Shows the agent panel of one task. */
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
  /** What the page misses while it loads, for the first time or again; null while it listens. */
  let missed: (() => void)[] | null = []
  let greet = () => {}
  page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) missed ??= []
  })
  /** A whole document stands on the page. */
  let isLoaded = false
  let newestState = () => {}
  function sendMissed(first: () => void) {
    const waiting = missed ?? []
    missed = null
    first()
    for (const sendNow of waiting) sendNow()
  }
  page.on('did-navigate', () => {
    isLoaded = false
  })
  page.on('did-finish-load', () => {
    isLoaded = true
    sendMissed(greet)
  })
  // A navigation that was refused has left the old document standing.
  page.on('did-stop-loading', () => {
    if (isLoaded && missed) sendMissed(newestState)
  })
  recordCrashes(page, 'chat', services.recordUrgent)
  // The conversation goes on behind a crash.
  page.on('render-process-gone', () => {
    isLoaded = false
    missed ??= []
  })
  reloadAfterCrash(page)

  /** To this task's chat page, in order; dropped when the page has gone. */
  function send<Name extends EventName>(name: Name, ...payload: EventPayload<Name>) {
    const sendNow = () => bridge.send(page, name, ...payload)
    // Only the newest state counts, and a new document gets it with the greeting.
    if (name === 'agent.onState') newestState = sendNow
    else missed?.push(sendNow)
    if (!missed) sendNow()
  }

  const setChatVisible = (next: boolean) => {
    view.setVisible(next)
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
    /** `greeting` tells the page, whenever it has loaded, what it has to know before anything else. */
    load(greeting: () => void): Promise<void> {
      greet = greeting
      return page.loadFile(services.pageFile('chat')).catch((error) => {
        if (!page.isDestroyed()) console.warn('[chat] 채팅 화면을 열지 못했어요:', error.message)
      })
    },
    /** Asks the page to save what it holds; resolves once it says so. */
    save: () =>
      new Promise<void>((resolve) => {
        if (missed || page.isDestroyed()) return resolve()
        saved = resolve
        send('agent.onSaveRequest')
      }),
    saved: () => saved(),
  }
}

export type ChatView = ReturnType<typeof createChatView>
