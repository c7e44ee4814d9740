import type { BrowserTargets } from '../browser/browser-targets.js'
import type { KeptRecords } from './kept-records.js'
import type { PageTarget } from './page-target.js'

interface StorageEvent {
  storageId: { securityOrigin?: string; storageKey?: string; isLocalStorage: boolean }
  key: string
  newValue?: string
}

function originOf(url: string) {
  const { protocol, origin } = new URL(url)
  return protocol === 'file:' ? 'file://' : origin
}
const nameOf = (origin: string, key: string) => JSON.stringify([origin, key])

/** A script that sets the values that the page has not set itself. */
const fill = (values: Map<string, string>) => `for (const [key, value] of ${JSON.stringify([...values])}) {
  if (localStorage.getItem(key) === null) localStorage.setItem(key, value)
}`

/**
 * Persists the local storage of a partition's pages, which the browser keeps in memory only. Changes are stored in
 * `kept`, and restored before the first script of an origin's first document in a run.
 */
export function createPageStorage(
  kept: KeptRecords<string>,
  targets: BrowserTargets,
  contextId: Promise<string>,
  log: (text: string) => void,
) {
  const values = new Map<string, Map<string, string>>()
  /** Origins of an earlier run whose values are not restored yet. */
  const waiting = new Set<string>()
  const restoring = new Map<string, Promise<void>>()
  for (const [name, value] of kept.read()) {
    const [origin, key] = JSON.parse(name)
    valuesOf(origin).set(key, value)
    waiting.add(origin)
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
  function recordChanges(page: PageTarget) {
    const listen = (name: string, changed: (origin: string, event: StorageEvent) => void) =>
      page.on<StorageEvent>(`DOMStorage.${name}`, (event) => {
        const { isLocalStorage, storageKey = '', securityOrigin } = event.storageId
        // A cross-site frame has a partitioned storage, which isn't persisted.
        if (isLocalStorage && !storageKey.includes('^')) changed(originOf(securityOrigin || storageKey), event)
      })
    listen('domStorageItemAdded', (origin, { key, newValue }) => change(origin, key, newValue))
    listen('domStorageItemUpdated', (origin, { key, newValue }) => change(origin, key, newValue))
    listen('domStorageItemRemoved', (origin, { key }) => change(origin, key, undefined))
    listen('domStorageItemsCleared', (origin) => {
      for (const key of [...valuesOf(origin).keys()]) change(origin, key, undefined)
    })
    page.send('DOMStorage.enable')
  }

  /** Sets the values through an empty document of the origin, on a hidden page. */
  async function restoreElsewhere(origin: string) {
    const { targetId, session } = await targets.open(await contextId, { hidden: true })
    session.on<{ requestId: string }>('Fetch.requestPaused', ({ requestId }) => {
      const responseHeaders = [{ name: 'content-type', value: 'text/html' }]
      session.call('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body: '' }).catch(() => {})
    })
    try {
      await session.call('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
      await session.call('Runtime.runIfWaitingForDebugger')
      await session.call('Page.navigate', { url: `${origin}/` })
      await session.call('Runtime.evaluate', { expression: fill(valuesOf(origin)) })
      waiting.delete(origin)
    } finally {
      await targets.close(targetId)
    }
  }

  return {
    /** Removes all persisted values. */
    clear() {
      for (const [origin, those] of values) for (const key of [...those.keys()]) change(origin, key, undefined)
      waiting.clear()
      kept.flush()
    },
    /** Persists and restores the storage of one page. */
    follow(page: PageTarget) {
      recordChanges(page)
      const prepared = new Set<string>()
      return {
        /** Before a load that the app starts: a script in the page's next document restores the values. */
        async beforeLoad(url: string) {
          const origin = originOf(url)
          if (!waiting.has(origin) || prepared.has(origin)) return
          prepared.add(origin)
          // After a navigation within the origin, the storage is up to date already.
          const source = `if ((location.protocol === 'file:' ? 'file://' : location.origin) === ${JSON.stringify(origin)}
            && !globalThis.navigation?.activation?.from) { ${fill(valuesOf(origin))} }`
          const { identifier } = await page.call<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', {
            source,
            worldName: 'wrenfield-storage',
          })
          const stop = page.on<{ frame: { url: string } }>('Page.frameNavigated', ({ frame }) => {
            if (originOf(frame.url) !== origin) return
            stop()
            waiting.delete(origin)
            page.send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
          })
        },
        /** Before any other document. The page accepts no commands now, so another page restores the values. */
        async beforeDocument(url: string) {
          const origin = originOf(url)
          if (!waiting.has(origin) || prepared.has(origin)) return
          const running = restoring.get(origin) ?? restoreElsewhere(origin)
          restoring.set(origin, running)
          await running.catch((error) => log(`[shell] ${origin}: ${error.message}`))
        },
      }
    },
  }
}
