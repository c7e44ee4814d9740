import type { SaveDialogOptions, ShellSession, ShellWebContents, WebPreferences } from '../../shell.js'
import type { BrowserProcess } from '../browser/browser-process.js'
import { type BrowserTargets, createBrowserTargets } from '../browser/browser-targets.js'
import type { PageLine } from '../surface.js'
import { createDownloads } from './downloads.js'
import type { PageLook } from './page-target.js'
import { createPartition, type Partition, type PartitionParts } from './partition.js'
import { decidePopup, type Popup } from './popups.js'
import { createWebContents, type WebContents, type WebContentsParts } from './web-contents.js'

interface Surroundings
  extends Pick<WebContentsParts, 'ipc' | 'privileges' | 'focus' | 'isFocused' | 'openWindow' | 'showMessageBox'> {
  showSaveDialog(id: number | null, options: SaveDialogOptions): Promise<{ canceled: boolean; filePath: string }>
}

/** All pages of the app, and the partitions that they belong to. */
export function createPages(
  { connection, downloadsPath }: Pick<BrowserProcess, 'connection' | 'downloadsPath'>,
  storage: Omit<PartitionParts, 'targets'>,
  surroundings: Surroundings,
) {
  const targets: BrowserTargets = createBrowserTargets(connection, answerPopup)
  const pages = new Map<ShellWebContents, WebContents>()
  const partitions = new Map<string, Partition>()
  const pageAt = (frameId?: string) => [...pages.values()].find(({ page }) => page.mainFrameId === frameId)
  const downloads = createDownloads(targets, downloadsPath, {
    chooseFile: (frameId, options) => surroundings.showSaveDialog(pageAt(frameId)?.contents.id ?? null, options),
    log: storage.log,
  })
  let look: PageLook = { dark: false, reducedMotion: false, scale: 1, zoom: 1 }

  function partitionNamed(name: string): Partition {
    const known = partitions.get(name)
    if (known) return known
    const partition = createPartition(name, { ...storage, targets })
    partitions.set(name, partition)
    partition.contextId.then(downloads.watch).catch(() => {})
    return partition
  }
  // Every app has this one. The browser makes it while the app's own modules load.
  partitionNamed('')
  const partitionOf = (session: ShellSession) =>
    [...partitions.values()].find((partition) => partition.session === session)

  function createPage(partition: Partition, preferences: WebPreferences, popup?: Popup) {
    const page = createWebContents({ ...surroundings, targets, partition, look }, preferences, popup)
    pages.set(page.contents, page)
    page.contents.on('destroyed', () => pages.delete(page.contents))
    return page
  }

  function answerPopup(popup: Popup) {
    const opener = pageAt(popup.openerId)
    const adopt = opener && ((opened: Popup) => createPage(opener.partition, opener.inherited, opened))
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
    setLook(next: Partial<PageLook>) {
      look = { ...look, ...next }
      for (const { page } of pages.values()) page.setLook(next)
    },
    /** A page that belongs to the app itself and stands in no window. */
    async openHidden(url: string): Promise<PageLine> {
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
    /** Writes down what the partitions hold. */
    async save() {
      await Promise.all([...partitions.values()].map((partition) => partition.save()))
    },
  }
}
