import type { TabDriver } from '../../src/browser/runtime/tab-driver.js'
import type { NavigationEntry, ShellWebContents } from '../../src/shell/shell.js'
import { FakePage } from './fake-shell.js'

/** A tab driver without a browser. `load` decides how long a page takes, and whether it arrives. */
export function createFakeTab(page = new FakePage(), load: (url: string) => unknown = () => {}) {
  let entries: NavigationEntry[] = []
  const seen = { actions: [] as string[], cancels: 0 }
  const info = () => ({ url: page.mainFrame.url, title: `제목 ${page.mainFrame.url}` })
  async function go(url: string) {
    await load(url)
    page.mainFrame.url = url
  }
  const navigationHistory = {
    getAllEntries: () => entries,
    getActiveIndex: () => entries.length - 1,
    async restore(saved: { entries: NavigationEntry[]; index: number }) {
      await go(saved.entries[saved.index]!.url)
      entries = saved.entries
    },
    clear() {},
  }
  const driver: TabDriver = {
    webContents: Object.assign(page, { navigationHistory }) as unknown as ShellWebContents,
    info,
    async watchDialogs() {},
    isInUse: () => page.isInUse,
    hasTyped: () => page.isInUse,
    hasJustActed: () => page.isInUse,
    async navigate(url) {
      await go(url)
      entries.push(info())
      return { hasPage: true }
    },
    snapshot: async () => ({ ...info(), documentGeneration: 1, items: [], text: '', mode: 'full', snapshotId: 's' }),
    async act({ action }, context) {
      context.willChange()
      seen.actions.push(action)
      await load(action)
      return info()
    },
    screenshot: async () => ({ png: 'iVBORw0KGgo=', cssPerPixel: 1 }),
    rest() {},
    async untilSaved() {},
    cancel: () => void seen.cancels++,
    close: () => page.close(),
  }
  return { ...driver, page, seen }
}

export type FakeTab = ReturnType<typeof createFakeTab>

/** A wait that the test ends. */
export function createGate() {
  let open = () => {}
  const opened = new Promise<void>((resolve) => {
    open = resolve
  })
  return { opened, open }
}
