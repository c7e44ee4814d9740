import { readToolPages } from '../tool-pages.js'
import { augmentShopTools, type CatalogTool } from './shop-gate.js'
import type { CallUpstream } from './upstream.js'

const REUSE_MS = 60_000
const LISTING_MS = 10_000

export const IDENTITY_CHANGED = '계정이나 쇼핑몰이 바뀌었어요. 다시 요청해 주세요.'

interface Effects {
  call: CallUpstream
  token: () => string
  /** Returns a key of the current token and shop. */
  identity: () => string
}

/** Lists the shop's tools from the server, caches the list for a minute, and shares a running request. */
export function createToolCatalog({ call, token, identity }: Effects) {
  const scoped = new Set<string>()
  let catalog: { tools: CatalogTool[]; at: number } | null = null
  /** Also after a change of the login, which changes hardly a tool. */
  let latest: readonly CatalogTool[] = []
  let pending: Promise<CatalogTool[]> | null = null

  async function list(owner: string, earlyMs: number): Promise<CatalogTool[]> {
    // One token for all pages, even if the token file changes meanwhile.
    const listing = { method: 'tools/list', id: 1, token: token(), signal: AbortSignal.timeout(LISTING_MS + earlyMs) }
    const tools = await readToolPages(async (params) => {
      const reply = await call({ ...listing, params })
      return 'result' in reply ? reply.result : null
    })
    if (identity() !== owner) throw new Error(IDENTITY_CHANGED)
    scoped.clear()
    catalog = { tools: augmentShopTools(tools as CatalogTool[], scoped), at: Date.now() }
    latest = catalog.tools
    return catalog.tools
  }

  return {
    /** Names of the tools with a shop parameter. */
    scoped: scoped as ReadonlySet<string>,

    latest: () => latest,

    /** Returns a list that has arrived since then, and within the last minute. `earlyMs` adds to the time limit. */
    load(since = 0, earlyMs = 0): Promise<CatalogTool[]> {
      const owner = identity()
      if (catalog && catalog.at >= Math.max(since, Date.now() - REUSE_MS)) return Promise.resolve(catalog.tools)
      if (pending) return pending
      const listing = list(owner, earlyMs).finally(() => {
        if (pending === listing) pending = null
      })
      pending = listing
      return listing
    },

    /** Called when the running request may be lost: no later `load` waits for it. */
    abandon() {
      pending = null
    },

    /** Called when the member or the shop has changed. A running request fails at its end. */
    clear() {
      catalog = null
      pending = null
      scoped.clear()
    },
  }
}
