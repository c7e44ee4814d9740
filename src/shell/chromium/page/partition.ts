import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type { ShellDownload, ShellSession, ShellWebContents } from '../../shell.js'
import type { BrowserTargets } from '../browser/browser-targets.js'
import { resolveProxy } from '../resolve-proxy.js'
import { shellEvent } from '../shell-event.js'
import { type BrowserCookie, createCookies } from './cookies.js'
import { createHostZooms } from './host-zooms.js'
import { createKeptRecords, type RecordsCipher } from './kept-records.js'
import type { SchemeHandler } from './page-requests.js'
import { createPageStorage } from './page-storage.js'
import type { PageTarget } from './page-target.js'
import { createPermissions } from './permissions.js'

export interface PartitionDependencies {
  targets: BrowserTargets
  userDataPath: string
  cipher: RecordsCipher
  log(text: string): void
}

/** Electron's interval for saving cookies without an explicit flush. */
const COOKIE_WRITE_MS = 30_000

/**
 * The session that the pages of one partition share, in a browser context of its own. The default partition (without a
 * name) and those named "persist:…" are persistent.
 */
export function createPartition(name: string, { targets, userDataPath, cipher, log }: PartitionDependencies) {
  const isKept = name === '' || name.startsWith('persist:')
  const folder = join(
    userDataPath,
    'partitions',
    name === '' ? '@default' : encodeURIComponent(name.replace(/^persist:/, '')),
  )
  const keptCookies = isKept
    ? createKeptRecords<BrowserCookie>(join(folder, 'cookies'), cipher, log, COOKIE_WRITE_MS)
    : null
  const keptStorage = isKept ? createKeptRecords<string>(join(folder, 'storage'), cipher, log) : null
  const { cookies, contextId, refresh, watch, dispose } = createCookies(
    targets.call,
    targets.createContext,
    keptCookies,
  )
  const storage = keptStorage && createPageStorage(keptStorage, targets, contextId, log)
  const permissions = createPermissions(targets.call, contextId)
  const schemes = new Map<string, SchemeHandler>()
  const schemeListeners = new Set<() => void>()

  const events = new EventEmitter()

  const session: ShellSession = {
    on: events.on.bind(events),
    storagePath: isKept ? folder : null,
    cookies,
    protocol: {
      handle(scheme, handler) {
        schemes.set(scheme, handler)
        for (const listener of schemeListeners) listener()
      },
    },
    setPermissionRequestHandler: permissions.setRequestHandler,
    setPermissionCheckHandler: permissions.setCheckHandler,
    // A headless browser has no device chooser, so this handler would never be called.
    setDevicePermissionHandler() {},
    async clearData() {
      await targets.call('Storage.clearCookies', { browserContextId: await contextId })
      await cookies.flushStore()
      storage?.clear()
    },
    resolveProxy: async (url) => resolveProxy(url, process.env),
  }

  return {
    session,
    /** Returns false when the app prevents the download. */
    mayDownload(item: ShellDownload, webContents: ShellWebContents) {
      const event = shellEvent()
      events.emit('will-download', event, item, webContents)
      return !event.defaultPrevented
    },
    contextId,
    zooms: createHostZooms(),
    schemes: schemes as ReadonlyMap<string, SchemeHandler>,
    onSchemes(listener: () => void) {
      schemeListeners.add(listener)
      return () => void schemeListeners.delete(listener)
    },
    permit: permissions.beforeDocument,
    watchCookies: watch,
    /** Persists a page's cookies and storage. */
    follow(page: PageTarget) {
      // A sign-in usually ends in a new document.
      page.on('Page.frameNavigated', refresh)
      return storage?.follow(page)
    },
    /** Saves cookies and storage. */
    async save() {
      dispose()
      await cookies.flushStore().catch(() => keptCookies?.flush())
      keptStorage?.flush()
    },
  }
}

export type Partition = ReturnType<typeof createPartition>
