import type { SaveDialogOptions, ShellSession, ShellWebContents, WebPreferences } from '../../shell.js'
import type { BrowserProcess } from '../browser/browser-process.js'
import { type BrowserTargets, createBrowserTargets } from '../browser/browser-targets.js'
import type { PageConnection } from '../surface.js'
import { createDownloads } from './downloads.js'
import type { PageAppearance } from './page-target.js'
import { createPartition, type Partition, type PartitionDependencies } from './partition.js'
import { decidePopup, type Popup } from './popups.js'
import { createWebContents, type WebContents, type WebContentsDependencies } from './web-contents.js'

interface PagesDependencies
  extends Pick<
    WebContentsDependencies,
    'ipc' | 'privileges' | 'focus' | 'isFocused' | 'openWindow' | 'showMessageBox'
  > {
  /** Called with every new page. */
  created(contents: ShellWebContents): void
  showSaveDialog(id: number | null, options: SaveDialogOptions): Promise<{ canceled: boolean; filePath: string }>
}

/** All pages of the app, and the partitions that they belong to. */
export function createPages(
  { connection, downloadsPath }: Pick<BrowserProcess, 'connection' | 'downloadsPath'>,
  storage: Omit<PartitionDependencies, 'targets'>,
  dependencies: PagesDependencies,
) {
  const targets: BrowserTargets = createBrowserTargets(connection, answerPopup)
  const pages = new Map<ShellWebContents, WebContents>()
  const partitions = new Map<string, Partition>()
  const pageAt = (frameId?: string) => [...pages.values()].find(({ target }) => target.mainFrameId === frameId)
  const pageWithFrame = (frameId: string) => [...pages.values()].find(({ target }) => target.hasFrame(frameId))
  const downloads = createDownloads(targets, downloadsPath, {
    mayDownload(frameId, item) {
      const page = pageWithFrame(frameId)
      return !page || page.partition.mayDownload(item, page.contents)
    },
    chooseFile: (frameId, options) => dependencies.showSaveDialog(pageWithFrame(frameId)?.contents.id ?? null, options),
    log: storage.log,
  })
  let appearance: PageAppearance = { dark: false, reducedMotion: false, scale: 1, zoom: 1 }

  function partitionNamed(name: string): Partition {
    const known = partitions.get(name)
    if (known) return known
    const partition = createPartition(name, { ...storage, targets })
    partitions.set(name, partition)
    partition.contextId.then(downloads.watch).catch(() => {})
    return partition
  }
  // The default partition is always needed. The browser creates it while the app's own modules load.
  partitionNamed('')
  const partitionOf = (session: ShellSession) =>
    [...partitions.values()].find((partition) => partition.session === session)

  function createPage(partition: Partition, preferences: WebPreferences, popup?: Popup) {
    const page = createWebContents({ ...dependencies, targets, partition, appearance }, preferences, popup)
    pages.set(page.contents, page)
    const endWatch = partition.watchCookies()
    page.contents.on('destroyed', () => {
      pages.delete(page.contents)
      endWatch()
    })
    dependencies.created(page.contents)
    return page
  }

  function answerPopup(popup: Popup) {
    const opener = pageAt(popup.openerId)
    const adopt = opener && ((opened: Popup) => createPage(opener.partition, {}, { ...opened, opener }))
    decidePopup(
      popup,
      adopt && { askWindow: opener.askWindow, adopt },
      () => void targets.close(popup.targetId).catch(() => {}),
    )
  }

  return {
    partitionNamed,
    create({ partition = '', session, ...preferences }: WebPreferences) {
      return createPage((session && partitionOf(session)) ?? partitionNamed(partition), preferences)
    },
    of: (contents: ShellWebContents) => pages.get(contents),
    withId: (id: number | null) => [...pages.values()].find(({ contents }) => contents.id === id),
    setAppearance(next: Partial<PageAppearance>) {
      appearance = { ...appearance, ...next }
      for (const { target } of pages.values()) target.setAppearance(next)
    },
    /** Opens a page of the app itself that no window shows. */
    async openHidden(url: string): Promise<PageConnection> {
      const { session } = await targets.open(await partitionNamed('').contextId)
      const loaded = new Promise<void>((resolve) => {
        session.on<{ frame: { url: string } }>('Page.frameNavigated', () =>
          session.on('Page.loadEventFired', () => resolve()),
        )
      })
      for (const domain of ['Page', 'Runtime']) session.call(`${domain}.enable`).catch(() => {})
      await session.call('Emulation.setFocusEmulationEnabled', { enabled: true })
      await session.call('Runtime.runIfWaitingForDebugger')
      await session.call('Page.navigate', { url })
      await loaded
      return session
    },
    /** Saves the cookies and storage of all partitions. */
    async save() {
      await Promise.all([...partitions.values()].map((partition) => partition.save()))
    },
  }
}
