import type { EventName, EventPayload } from '../shared/bridge/tables.js'
import { themeColors } from '../shared/theme.js'
import type { Rectangle } from '../shell/shell.js'
import type { AppContext } from './app-context.js'
import { denyNavigation } from './product-guard.js'

/** Shows the agent panel of one task. */
export function createChatView(app: AppContext) {
  const { shell, bridge } = app
  const view = new shell.WebContentsView({
    webPreferences: { preload: app.preloadFile('app'), backgroundThrottling: false },
  })
  const page = view.webContents
  bridge.registerPage(page, 'chat')
  view.setBackgroundColor(themeColors(app.getTheme().controlsResolved).background)
  view.setVisible(false)
  denyNavigation(page, (url) => void shell.shell.openExternal(url))
  let visible = false
  let loaded = false
  let onFirstLoad = () => {}
  page.on('did-finish-load', () => {
    if (!loaded) onFirstLoad()
    loaded = true
  })
  let saved = () => {}

  /** To this task's chat page; dropped when the page has gone. */
  const send = <Name extends EventName>(name: Name, ...payload: EventPayload<Name>) =>
    bridge.send(page, name, ...payload)

  const setVisible = (next: boolean) => {
    view.setVisible(next)
    if (next === visible) return
    visible = next
    send('agent.onTaskCardVisibilityChanged', next)
  }

  return {
    view,
    page,
    send,
    setVisible,
    place(bounds: Rectangle, shown: boolean) {
      view.setBounds(bounds)
      setVisible(shown)
    },
    /** From then on the page hears everything itself. */
    onFirstLoad(listener: () => void) {
      onFirstLoad = listener
    },
    load() {
      page
        .loadFile(app.pageFile('chat'))
        .catch((error) => console.warn('[chat] 채팅 화면을 열지 못했어요:', error.message))
    },
    /** Asks the page to save what it holds; resolves once it says so. */
    save: () =>
      new Promise<void>((resolve) => {
        if (!loaded || page.isDestroyed()) return resolve()
        saved = resolve
        send('agent.onSaveRequest')
      }),
    saved: () => saved(),
  }
}

export type ChatView = ReturnType<typeof createChatView>
