import type { BrowserPanelState } from '../../shared/browser.js'
import { type ThemeState, themeColors } from '../../shared/theme.js'
import type { Rectangle, ShellView } from '../../shell/shell.js'
import { watchPerson } from '../../tools/person-use.js'
import type { Services } from '../services.js'
import { denyNavigation } from './navigation-guard.js'
import { reloadAfterCrash } from './reload-after-crash.js'

/** Shows the work browser's toolbar. Its page is loaded on first use, since most tasks never open a tab. */
export function createToolbarView(
  services: Pick<Services, 'shell' | 'bridge' | 'pageFile' | 'preloadFile' | 'getTheme'>,
  ownView: (view: ShellView) => void,
  isInChat: () => boolean,
  onPersonUse: (isWriting: boolean) => void,
) {
  const { shell, bridge } = services
  let made: { view: ShellView; loaded: Promise<void> } | null = null

  function open() {
    const view = new shell.WebContentsView({
      webPreferences: {
        preload: services.preloadFile('toolbar'),
        sandbox: true,
        contextIsolation: true,
        backgroundThrottling: false,
        focusOnNavigation: false,
      },
    })
    const page = view.webContents
    bridge.registerPage(page, 'toolbar')
    view.setBackgroundColor(themeColors(services.getTheme().controlsResolved).background)
    denyNavigation(page)
    reloadAfterCrash(page)
    watchPerson(page, () => false, onPersonUse)
    ownView(view)
    const loaded = page.loadFile(services.pageFile('browser')).catch((error) => {
      if (!page.isDestroyed()) console.warn('[browser] 주소창을 열지 못했어요:', error.message)
    })
    return { view, loaded }
  }

  return {
    place(bounds: Rectangle | null) {
      if (bounds) {
        made ??= open()
        made.view.setBounds(bounds)
      }
      made?.view.setVisible(bounds !== null)
    },
    shownPage: () => (made?.view.getVisible() ? made.view.webContents : null),
    isFocused: () => made !== null && !made.view.webContents.isDestroyed() && made.view.webContents.isFocused(),
    focusAddress() {
      if (!made) return
      const { view, loaded } = made
      const page = view.webContents
      // At once: in the title bar, a space that the user types would press the button for a new tab again. A page that
      // has only begun to load may not take the keyboard yet.
      page.focus()
      const staysInChat = isInChat()
      void loaded.then(() => {
        if (page.isDestroyed() || !view.getVisible()) return
        // Whoever has clicked into the message box meanwhile is writing there.
        if (isInChat() && !staysInChat) return
        page.focus()
        bridge.send(page, 'browser.onFocusAddress')
      })
    },
    /** A page that is still loading requests the state itself. */
    draw(state: BrowserPanelState) {
      if (made) bridge.send(made.view.webContents, 'browser.onState', state)
    },
    updateTheme(theme: ThemeState) {
      if (!made) return
      made.view.setBackgroundColor(themeColors(theme.controlsResolved).background)
      bridge.send(made.view.webContents, 'appearance.onChanged', theme)
    },
  }
}
