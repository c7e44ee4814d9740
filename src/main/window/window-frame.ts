import type { Services } from '../../runtime/services.js'
import { denyNavigation } from '../../runtime/views/navigation-guard.js'
import { reloadAfterCrash } from '../../runtime/views/reload-after-crash.js'
import type { SendEvent } from '../../shared/bridge/tables.js'
import { type ThemeState, themeColors } from '../../shared/theme.js'
import type { ShellView, ShellWindow, WindowOptions } from '../../shell/shell.js'
import { HEADER_HEIGHT } from './geometry.js'

/** Overlays the system's window buttons on the app's own title bar. */
function titleBarOptions(platform: NodeJS.Platform, colors: { background: string; foreground: string }): WindowOptions {
  if (platform === 'darwin') return { titleBarStyle: 'hidden', trafficLightPosition: { x: 14, y: 14 } }
  if (platform !== 'win32') return {}
  const overlay = { color: colors.background, symbolColor: colors.foreground, height: HEADER_HEIGHT }
  return { titleBarStyle: 'hidden', titleBarOverlay: overlay }
}

/** Brings a window to the front, also when it is minimised. */
export function showWindow(window: ShellWindow) {
  if (window.isDestroyed()) return
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}

/** Repeats something for as long as a window is open. */
export function repeatWhileOpen(
  window: ShellWindow,
  operation: () => unknown,
  { firstMs, everyMs }: { firstMs: number; everyMs: number },
) {
  const first = setTimeout(operation, firstMs).unref()
  const timer = setInterval(operation, everyMs).unref()
  window.on('closed', () => {
    clearTimeout(first)
    clearInterval(timer)
  })
}

/** Creates the main window, which has no page of its own, and its three views that belong to no task. */
export function createWindowFrame(
  {
    shell,
    bridge,
    getTheme,
    pageFile,
    preloadFile,
  }: Pick<Services, 'shell' | 'bridge' | 'getTheme' | 'pageFile' | 'preloadFile'>,
  { platform = process.platform, icon }: { platform?: NodeJS.Platform; icon?: string } = {},
) {
  const colors = themeColors(getTheme().controlsResolved)
  const window = new shell.BaseWindow({
    width: 1440,
    height: 900,
    minWidth: 960,
    minHeight: 540,
    title: '렌필드',
    backgroundColor: colors.background,
    // A menu bar would push the title bar down. Its shortcuts work without it.
    autoHideMenuBar: true,
    ...(icon && { icon }),
    ...titleBarOptions(platform, colors),
  })

  const createView = (role: 'titlebar' | 'rail' | 'usage', background: string): ShellView => {
    const view = new shell.WebContentsView({
      webPreferences: { preload: preloadFile('app'), focusOnNavigation: false },
    })
    view.setBackgroundColor(background)
    bridge.registerPage(view.webContents, role)
    denyNavigation(view.webContents)
    reloadAfterCrash(view.webContents)
    window.contentView.addChildView(view)
    return view
  }
  const titleBar = createView('titlebar', colors.background)
  const rail = createView('rail', colors.background)
  const usageCard = createView('usage', '#00000000')
  usageCard.setVisible(false)
  // Kept here: a view loses the reference to its page once that is destroyed.
  const pages = { titleBar: titleBar.webContents, rail: rail.webContents, usageCard: usageCard.webContents }

  let isFullScreen = false
  const sendFullScreen = () => bridge.send(pages.titleBar, 'agent.onFullScreen', { on: isFullScreen })
  for (const event of ['enter-full-screen', 'leave-full-screen'] as const) {
    window.on(event, () => {
      isFullScreen = event === 'enter-full-screen'
      sendFullScreen()
    })
  }
  pages.titleBar.on('did-finish-load', sendFullScreen)

  /** Sends an event to the pages that show the active task. */
  const send: SendEvent = (name, ...payload) => {
    for (const page of [pages.titleBar, pages.rail]) bridge.send(page, name, ...payload)
  }

  return {
    window,
    titleBar,
    rail,
    usageCard,
    pages,
    send,
    loadPages() {
      return Promise.all([
        pages.titleBar.loadFile(pageFile('titlebar'), { hash: platform }),
        pages.rail.loadFile(pageFile('tasks')),
      ])
    },
    /** True while the window has the focus. */
    isFocused: () => !window.isDestroyed() && window.isFocused(),
    updateTheme(theme: ThemeState) {
      if (window.isDestroyed()) return
      const { background, foreground } = themeColors(theme.controlsResolved)
      for (const surface of [window, titleBar, rail]) surface.setBackgroundColor(background)
      if (platform === 'win32') window.setTitleBarOverlay({ color: background, symbolColor: foreground })
      send('appearance.onChanged', theme)
    },
    closePages() {
      for (const page of Object.values(pages)) if (!page.isDestroyed()) page.close()
    },
  }
}

export type WindowFrame = ReturnType<typeof createWindowFrame>
