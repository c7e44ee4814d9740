import { guardDownloads } from '../../base/guard-downloads.js'
import { SAFE_DIALOGS } from '../../base/safe-dialogs.js'
import { withTimeout } from '../../base/with-timeout.js'
import { guardLeaving } from '../../browser/leaving.js'
import { themeColors } from '../../shared/theme.js'
import {
  createLoginJourney,
  isAgentConsoleUrl,
  isAllowedWebUrl,
  sanitizeWebContext,
  WEB_PRELOAD_TAG,
  type WebContext,
} from '../../shared/web-rules.js'
import type { PageEvent } from '../../shell/page-bridge.js'
import { followLoad } from '../../tools/page-load.js'
import { watchPerson } from '../../tools/person-use.js'
import type { Services } from '../services.js'
import { guardWebNavigation } from './navigation-guard.js'
import { openNewWindowsOutside } from './new-windows.js'
import { connectOfflinePage } from './offline-page.js'
import { restrictPermissions } from './page-permissions.js'
import { taskPartition } from './task-partition.js'
import { recordCrashes, recordLoads } from './view-diagnostics.js'

const INBOX_NAVIGATION_MS = 15_000

/** Shows the Wrenfield web app of one task, with cookies and storage of the task's own. */
export function createWebAppView(
  services: Pick<
    Services,
    'shell' | 'window' | 'bridge' | 'config' | 'pageFile' | 'preloadFile' | 'getTheme' | 'recordUrgent'
  >,
  {
    taskId,
    openExternal,
    isAgentActing,
    onPersonUse,
    notice,
  }: {
    taskId: string
    openExternal(url: string): void
    isAgentActing(): boolean
    onPersonUse(isWriting: boolean): void
    notice(text: string): void
  },
) {
  const { shell, bridge, config } = services
  const { wrenfieldUrl } = config
  const view = new shell.WebContentsView({
    webPreferences: {
      preload: services.preloadFile('web-app'),
      partition: taskPartition(taskId),
      backgroundThrottling: false,
      focusOnNavigation: false,
      ...SAFE_DIALOGS,
    },
  })
  const page = view.webContents
  restrictPermissions(page.session)
  guardDownloads(page.session, services.window, shell.dialog)
  bridge.registerPage(page, 'webApp')
  view.setBackgroundColor(themeColors(services.getTheme().wrenfieldResolved).background)
  /** The path that the web app has reported; null while there is no valid one. */
  let webContext: WebContext | null = null

  const load = () => page.loadURL(wrenfieldUrl).catch(() => {})
  /** Set while the page of a work-inbox notice loads, so that its redirects don't open the system browser. */
  let inboxNavigation: object | null = null
  function openElsewhere(url: string) {
    if (!inboxNavigation || isAgentConsoleUrl(url)) openExternal(url)
  }
  const allowNavigation = createLoginJourney(wrenfieldUrl)
  page.on('will-redirect', (details) =>
    guardWebNavigation(details, { fromUrl: page.getURL(), allowNavigation, openExternal: openElsewhere }),
  )
  page.on('will-navigate', (details) => {
    const fromUrl = page.getURL()
    // Without a valid address the offline page only knows the default one, not the one that the app was started with.
    const leave = fromUrl.startsWith('file:') ? load : openElsewhere
    guardWebNavigation(details, { fromUrl, allowNavigation, openExternal: leave })
  })
  openNewWindowsOutside(page, openExternal)

  const offline = connectOfflinePage(page, { wrenfieldUrl, offlineFile: services.pageFile('offline') })
  const loads = recordLoads(page, wrenfieldUrl, services.recordUrgent)
  recordCrashes(page, 'web', services.recordUrgent)
  page.on('console-message', ({ message }) => {
    if (message.startsWith(WEB_PRELOAD_TAG)) console.log(message)
  })

  const person = watchPerson(page, isAgentActing, onPersonUse)
  const guard = guardLeaving(page, {
    window: services.window,
    dialog: shell.dialog,
    isInUse: person.isInUse,
    isPersonLeaving: () => person.hasJustActed() && !isAgentActing(),
    notice,
  })
  function leave(start: () => Promise<void> | undefined, words: { detail: string; leave: string }) {
    const load = async () => {
      const end = await followLoad(page, start, { untilShown: true })
      return end === 'stayed' ? null : end
    }
    guard.go(load, words).catch((error) => console.warn('[webview] 떠날지 묻지 못했어요:', error.message))
  }

  const senderUrl = (event: PageEvent) => event.senderFrame?.url ?? event.sender.getURL()

  return {
    view,
    page,
    dispose() {
      loads.dispose()
      offline.dispose()
    },
    reloadWeb() {
      if (page.isDestroyed()) return
      if (!page.getURL() || page.getURL() === 'about:blank') return void load()
      const reload = () => void page.reload()
      leave(reload, { detail: '새로고침하면 작성 중인 내용이 사라질 수 있어요.', leave: '새로고침' })
    },
    /** Resolves when the web app has loaded or failed to; then the offline page appears. */
    load() {
      loads.begin()
      offline.begin()
      return load()
    },
    /** Loads the page that a work-inbox notice points at. */
    openFromInbox(url: string) {
      function open() {
        const navigation = {}
        inboxNavigation = navigation
        const loading = page.loadURL(url)
        withTimeout(loading, INBOX_NAVIGATION_MS, 'late')
          .catch(() => {})
          .finally(() => {
            if (inboxNavigation === navigation) inboxNavigation = null
          })
        return loading
      }
      leave(open, { detail: '알림을 열면 작성 중인 내용이 사라질 수 있어요.', leave: '알림 열기' })
    },
    /** The path of the visible page; null while the web app hasn't reported one. */
    getScreenPath() {
      if (!webContext || page.isDestroyed()) return null
      // A login provider's page and the offline page report nothing, and their paths are private.
      const url = page.getURL()
      return isAllowedWebUrl(url, wrenfieldUrl) ? new URL(url).pathname : '/'
    },
    reportPath(event: PageEvent, context: unknown) {
      webContext = sanitizeWebContext({
        senderId: event.sender.id,
        expectedSenderId: page.id,
        senderUrl: senderUrl(event),
        wrenfieldOrigin: wrenfieldUrl,
        context,
      })
    },
    /** True when the web app itself is the sender, not a login provider's page. */
    isFromProduct: (event: PageEvent) => event.sender.id === page.id && isAllowedWebUrl(senderUrl(event), wrenfieldUrl),
  }
}

export type WebAppView = ReturnType<typeof createWebAppView>
