import type { KeptRecords } from './kept-records.js'
import type { PageTarget } from './page-target.js'

interface StorageId {
  securityOrigin?: string
  storageKey?: string
  isLocalStorage: boolean
}
interface StorageEvent {
  storageId: StorageId
  key: string
  newValue?: string
}

const originOf = (url: string) => {
  const { protocol, origin } = new URL(url)
  return protocol === 'file:' ? 'file://' : origin
}
const nameOf = (origin: string, key: string) => JSON.stringify([origin, key])

/**
 * Lets the local storage of a partition's pages outlive the browser, which keeps it in memory only. What pages change
 * is written down; an origin gets its values back when its first document of a run begins, before any script of it.
 */
export function createPageStorage(kept: KeptRecords<string>) {
  const values = new Map<string, Map<string, string>>()
  const restored = new Set<string>()
  for (const [name, value] of kept.read()) {
    const [origin, key] = JSON.parse(name)
    valuesOf(origin).set(key, value)
  }

  function valuesOf(origin: string) {
    const those = values.get(origin) ?? new Map<string, string>()
    values.set(origin, those)
    return those
  }
  function change(origin: string, key: string, value: string | undefined) {
    const those = valuesOf(origin)
    if (those.get(key) === value) return
    if (value === undefined) those.delete(key)
    else those.set(key, value)
    kept.set(nameOf(origin, key), value)
  }

  return {
    /** Writes down what the page changes. */
    follow(page: PageTarget) {
      const listen = (event: string, changed: (origin: string, event: StorageEvent) => void) =>
        page.on<StorageEvent>(`DOMStorage.${event}`, (told) => {
          const { isLocalStorage, storageKey = '', securityOrigin } = told.storageId
          // A frame within another site's page has a storage of its own there; that one isn't kept.
          if (isLocalStorage && !storageKey.includes('^')) changed(originOf(securityOrigin || storageKey), told)
        })
      listen('domStorageItemAdded', (origin, { key, newValue }) => change(origin, key, newValue))
      listen('domStorageItemUpdated', (origin, { key, newValue }) => change(origin, key, newValue))
      listen('domStorageItemRemoved', (origin, { key }) => change(origin, key, undefined))
      listen('domStorageItemsCleared', (origin) => {
        for (const key of [...valuesOf(origin).keys()]) change(origin, key, undefined)
      })
      page.tell('DOMStorage.enable')
    },
    /** Gives the origin of the page's next document its values back. */
    async restore(page: PageTarget, url: string) {
      const origin = originOf(url)
      const those = values.get(origin)
      if (restored.has(origin) || !those?.size) return
      const source = `if (${JSON.stringify(origin)} === (location.protocol === 'file:' ? 'file://' : location.origin)) {
        for (const [key, value] of ${JSON.stringify([...those])}) {
          if (localStorage.getItem(key) === null) localStorage.setItem(key, value)
        }
      }`
      const { identifier } = await page.call<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', {
        source,
        worldName: 'wrenfield-storage',
      })
      const stop = page.on<{ frame: { url: string } }>('Page.frameNavigated', ({ frame }) => {
        if (!frame.url.startsWith(origin)) return
        stop()
        restored.add(origin)
        page.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier })
      })
    },
  }
}

export type PageStorage = ReturnType<typeof createPageStorage>
