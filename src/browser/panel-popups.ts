import type { BrowserHost } from './runtime/host.js'
import type { TabDriver } from './runtime/tab-driver.js'

/** With this many tabs pop-ups are refused: a page that keeps opening them would grow the app without end. */
const MAX_TABS = 12

export interface PopupPanel {
  /** A function, because the host itself asks which tabs may sleep. */
  getHost(): Pick<BrowserHost, 'list' | 'getTab' | 'adoptTab' | 'binding'>
  isActive(tabId?: string): boolean
  /** While the user follows the agent, what she hasn't asked for comes as the agent's tabs do. */
  bringToFront(tabId: string, isHers: boolean, isOpenerShown: boolean): void
  closeTab(tabId: string, nextTabId?: string): Promise<void>
  focusTab(): void
  setNotice(text: string): void
}

/** Opens the pop-ups of work tabs as tabs. The keyboard follows to a pop-up and back, but is never taken from the chat. */
export function createPanelPopups({ getHost, isActive, bringToFront, closeTab, focusTab, setNotice }: PopupPanel) {
  const popups = new Map<string, { openerId?: string; takesKeyboard: boolean }>()

  function idOf(driver: TabDriver) {
    const host = getHost()
    return host.list().find(({ tabId }) => host.getTab(tabId)?.driver === driver)?.tabId
  }

  return {
    isPopup: (id: string) => popups.has(id),
    /** A login pop-up passes its result to the page that opened it, so both stay awake. */
    keepsAwake: (id: string) => popups.has(id) || [...popups.values()].some(({ openerId }) => openerId === id),
    forget: (id: string) => void popups.delete(id),

    mayOpen(opener: TabDriver) {
      // The pop-up of another member's hidden tab would bring that member's logins into this profile.
      if (!idOf(opener)) return false
      if (getHost().list().length < MAX_TABS) return true
      setNotice('탭이 너무 많아 팝업을 열지 않았어요. 다 쓴 탭을 닫아 주세요.')
      return false
    },

    onOpen(popup: TabDriver, opener: TabDriver) {
      const id = getHost().adoptTab(popup)
      if (getHost().binding().active) {
        opener.watchDialogs(popup).catch(() => {})
        popup.watchDialogs(opener).catch(() => {})
      }
      const takesKeyboard = opener.webContents.isFocused()
      popups.set(id, { openerId: idOf(opener), takesKeyboard })
      bringToFront(id, takesKeyboard || opener.hasJustActed(), isActive(idOf(opener)))
      // Only a visible view can take the focus, and a pop-up becomes visible once its page has loaded.
      popup.webContents.on('did-navigate', function focusOnce() {
        popup.webContents.removeListener('did-navigate', focusOnce)
        if (takesKeyboard && isActive(id)) focusTab()
      })
    },

    /** Closes the tab of a page that has closed itself. A pop-up returns the screen and the keyboard to its opener. */
    closeDeadTab(id: string) {
      const popup = popups.get(id)
      const hadKeyboard = popup?.takesKeyboard && isActive(id)
      void closeTab(id, popup?.openerId)
      if (hadKeyboard) focusTab()
    },
  }
}
