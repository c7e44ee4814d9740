import { themeColors } from '../shared/theme.js'
import {
  createLoginJourney,
  isAllowedWebUrl,
  isWebAddress,
  sanitizeWebContext,
  WEB_PRELOAD_TAG,
  type WebContext,
} from '../shared/web-rules.js'
import type { PageEvent } from '../shell/page-bridge.js'
import type { AppContext } from './app-context.js'
import { connectOfflinePage } from './offline-page.js'
import { guardWebNavigation } from './product-guard.js'
import { createUserReload } from './user-reload.js'

/** Shows the Wrenfield web app of one task, with cookies and storage of the task's own. */
export function createProductView(app: AppContext, { taskId }: { taskId: string }) {
  const { shell, bridge, config } = app
  const { wrenfieldUrl } = config
  const view = new shell.WebContentsView({
    webPreferences: {
      preload: app.preloadFile('product'),
      partition: `persist:task-${taskId}`,
      backgroundThrottling: false,
    },
  })
  const page = view.webContents
  bridge.registerPage(page, 'product')
  view.setBackgroundColor(themeColors(app.getTheme().wrenfieldResolved).background)
  /** Where the user is in the web app; null while the page doesn't say so in a usable way. */
  let webContext: WebContext | null = null

  const openExternal = (url: string) => void shell.shell.openExternal(url)
  const allowNavigation = createLoginJourney(wrenfieldUrl)
  for (const event of ['will-navigate', 'will-redirect'] as const) {
    page.on(event, (details) => guardWebNavigation(details, { fromUrl: page.getURL(), allowNavigation, openExternal }))
  }
  page.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url)) openExternal(url)
    return { action: 'deny' }
  })

  const dispose = connectOfflinePage(page, { wrenfieldUrl, offlineFile: app.pageFile('offline') })
  page.on('console-message', ({ message }) => {
    if (message.startsWith(WEB_PRELOAD_TAG)) console.log(message)
  })

  const senderUrl = (event: PageEvent) => event.senderFrame?.url ?? event.sender.getURL()

  return {
    view,
    page,
    dispose,
    reloadWeb: createUserReload(page, app.frame.window, shell.dialog),
    /** Resolves when the web app stands there, or can't be had: then the offline page shows up. */
    load: () => page.loadURL(wrenfieldUrl).catch(() => {}),
    /** The path of the page that the user sees; null while the web app doesn't say that it is one of its own. */
    screenPath: () => webContext && new URL(page.getURL()).pathname,
    reportPath(event: PageEvent, context: unknown) {
      webContext = sanitizeWebContext({
        senderId: event.sender.id,
        expectedSenderId: page.id,
        senderUrl: senderUrl(event),
        wrenfieldOrigin: wrenfieldUrl,
        context,
      })
    },
    /** The message comes from the web app itself, not from a page on the way through a login. */
    isFromProduct: (event: PageEvent) => event.sender.id === page.id && isAllowedWebUrl(senderUrl(event), wrenfieldUrl),
  }
}

export type ProductView = ReturnType<typeof createProductView>
