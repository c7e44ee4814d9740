import { randomUUID } from 'node:crypto'
import { messageOf } from '../../shared/message-of.js'
import type { NavigationEntry } from '../../shell/shell.js'
import { browserError } from './browser-error.js'
import { sha256 } from './commands.js'
import type { CommandContext, TabDriver, TabInfo } from './tab-driver.js'

/** The saved state of a sleeping tab. */
interface Sleeper {
  url: string
  title: string
  entries: NavigationEntry[]
  index: number
}

export interface Tab {
  readonly id: string
  readonly scope: string
  readonly generation: number
  readonly owner: 'agent' | 'user'
  /** Null while the tab sleeps. */
  driver: TabDriver | null
  /** Kept until a wake has succeeded. */
  sleeper: Sleeper | null
  /** An uncertain command on this tab has not settled. */
  blocked: boolean
  /** The number of commands that are running on the tab. */
  busy: number
  usedAt: number
  waking: Promise<void> | null
  /** The new page of a tab that wakes, which may still be loading. */
  reopened: Promise<TabDriver> | null
}

export interface TabRegistryOptions {
  createTab(request: { id: string; partition: string; onChange(): void }): TabDriver | Promise<TabDriver>
  onChange(): void
  /** The tab is the one on screen. */
  keepTab(id: string): boolean
  canSleep(id: string): boolean
  now(): number
}

/** The scope's own text is never part of a name on the disk. */
export const profileKeyOf = (scope: string) => sha256(JSON.stringify([scope, 'default']))
export const partitionOf = (profileKey: string) => `persist:wrenfield-browser-${profileKey}`
export const newTabId = () => `tab_${randomUUID()}`
export const tabNotFound = () => browserError('tab_not_found', '현재 프로필의 탭이 없어요.')

/** For a wake outside a command. */
export const idleContext: CommandContext = {
  signal: new AbortController().signal,
  user: true,
  check() {},
  willChange() {},
}

export function infoOf({ driver, sleeper }: Tab): TabInfo & { sleeping?: true } {
  // While it wakes, the new page is still blank.
  if (sleeper) return { url: sleeper.url, title: sleeper.title, sleeping: true }
  return driver?.info() ?? { url: '', title: '' }
}

export async function closeDriver(driver: TabDriver | null) {
  try {
    await driver?.close()
  } catch (error) {
    console.warn('[browser] 탭을 닫지 못했어요:', messageOf(error))
  }
}

/** The tabs of all scopes, in the order they were made, and their sleep and wake. */
export function createTabRegistry({ createTab, onChange, keepTab, canSleep, now }: TabRegistryOptions) {
  const tabs = new Map<string, Tab>()
  const isRegistered = (tab: Tab) => tabs.get(tab.id) === tab

  const createDriver = async (id: string, scope: string) =>
    createTab({ id, partition: partitionOf(profileKeyOf(scope)), onChange })

  async function remove(tab: Tab) {
    if (!tabs.delete(tab.id)) return
    onChange()
    await closeDriver(tab.driver)
  }

  async function reopen(tab: Tab, sleeper: Sleeper, context: CommandContext) {
    const { url, entries, index } = sleeper
    /** The user has entered another address meanwhile. */
    const isReplaced = () => tab.sleeper !== sleeper
    tab.reopened = createDriver(tab.id, tab.scope)
    const driver = await tab.reopened
    if (!isRegistered(tab)) {
      await closeDriver(driver)
      throw tabNotFound()
    }
    tab.driver = driver
    tab.usedAt = now()
    onChange()
    try {
      const restored =
        entries.length > 0 &&
        (await driver.webContents.navigationHistory.restore({ entries, index }).then(
          () => true,
          () => false,
        ))
      // Loading the saved address doesn't count as a change by the command.
      if (!restored && !isReplaced()) await driver.navigate(url, { ...context, willChange: context.check })
      if (!isReplaced()) tab.sleeper = null
    } catch (error) {
      if (isReplaced()) return
      tab.driver = null
      await closeDriver(driver)
      throw isRegistered(tab) ? error : tabNotFound()
    }
  }

  /** Concurrent callers share one wake. After a failure the tab is asleep as before. */
  async function wake(tab: Tab, context = idleContext) {
    if (tab.sleeper) {
      tab.waking ??= reopen(tab, tab.sleeper, context).finally(() => {
        tab.waking = null
        tab.reopened = null
        onChange()
      })
    }
    await tab.waking
  }

  return {
    createDriver,
    remove,
    wake,
    get: (id: string) => tabs.get(id),
    all: () => [...tabs.values()],

    add(fields: Pick<Tab, 'id' | 'scope' | 'generation' | 'owner' | 'driver' | 'busy'>): Tab {
      const tab = { ...fields, sleeper: null, blocked: false, usedAt: now(), waking: null, reopened: null }
      tabs.set(tab.id, tab)
      return tab
    },

    /** Closes the scope's least recently used agent tabs beyond the cap. Tabs in use, by a person too, may exceed it. */
    async evict(scope: string, cap: number) {
      const own = [...tabs.values()].filter((tab) => tab.scope === scope && tab.owner === 'agent')
      const excess = own
        .filter((tab) => !tab.blocked && tab.busy === 0 && !keepTab(tab.id) && !tab.driver?.hasTyped())
        .sort((one, other) => one.usedAt - other.usedAt)
        .slice(0, Math.max(0, own.length - cap))
      await Promise.all(excess.map(remove))
    },

    /** Closes the tab's page and keeps its address, title and history. */
    async sleep(tab: Tab) {
      const { driver } = tab
      if (!driver || !isRegistered(tab) || tab.busy > 0 || tab.blocked || tab.waking || !canSleep(tab.id)) return
      if (driver.hasTyped()) return
      const { url, title } = driver.info()
      if (!/^https?:/i.test(url) || driver.webContents.isDestroyed()) return
      const history = driver.webContents.navigationHistory
      tab.sleeper = { url, title, entries: history.getAllEntries(), index: history.getActiveIndex() }
      tab.driver = null
      onChange()
      await closeDriver(driver)
    },

    /** For a navigation by the user: returns as soon as the tab has a page, and gives up the address it slept on. */
    async replaceSleeper(tab: Tab) {
      if (!tab.sleeper) return
      wake(tab).catch(() => {})
      await tab.reopened
      tab.sleeper = null
    },
  }
}
