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

/** Puts values where a page has none of its own yet. */
const fill = (values: Map<string, string>) => `for (const [key, value] of ${JSON.stringify([...values])}) {
  if (localStorage.getItem(key) === null) localStorage.setItem(key, value)
}`

/**
 * Lets the local storage of a partition's pages outlive the browser, which keeps it in memory only. What pages change
 * is written down; an origin gets its values back before the first script of its first document in a run.
 */
export function createPageStorage(
  kept: KeptRecords<string>,
  targets: BrowserTargets,
  contextId: Promise<string>,
  log: (text: string) => void,
) {
  const values = new Map<string, Map<string, string>>()
  /** Origins of an earlier run that haven't got their values back yet. */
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
  function writeDown(page: PageTarget) {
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
  }

  /** An empty document of the origin, on a page that nobody sees, takes the values in. */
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
    /** Forgets what was written down for the next run. */
    clear() {
      for (const [origin, those] of values) for (const key of [...those.keys()]) change(origin, key, undefined)
      waiting.clear()
      kept.flush()
    },
    /** Looks after the storage of one page. */
    follow(page: PageTarget) {
      writeDown(page)
      const prepared = new Set<string>()
      return {
        /** Before a load that the app starts: the page's next document brings the values along. */
        async beforeLoad(url: string) {
          const origin = originOf(url)
          if (!waiting.has(origin) || prepared.has(origin)) return
          prepared.add(origin)
          // A document that follows another one of the same origin finds what that one has left.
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
            page.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier })
          })
        },
        /** Before any other document. Its page can't be told anything now: it answers when it has arrived. */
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
