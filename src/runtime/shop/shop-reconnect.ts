import type { ProductLink } from '../../product/product-link.js'
import type { IdentityWatch } from './identity-watch.js'

const FIRST_MS = 3_000
const LONGEST_MS = 60_000

/**
 * Polls an unreachable shop server with back-off and calls `onReconnect` once when it responds: an agent reads its
 * tools only at its start, so it needs a new session then.
 */
export function createShopReconnect(
  {
    link,
    identity,
  }: {
    link: Pick<ProductLink, 'currentMcpServers' | 'count'>
    identity: Pick<IdentityWatch, 'refreshIdentityBaseline'>
  },
  onReconnect: (isSignedIn: boolean) => void,
) {
  let timer: NodeJS.Timeout | undefined

  /** Returns whether a member is signed in; throws while the tools are unreachable. */
  async function poll() {
    const [servers] = await Promise.all([link.currentMcpServers(), identity.refreshIdentityBaseline()])
    if (servers && (await link.count()) === null) throw new Error('the tools are still away')
    return servers !== null
  }

  function schedule(delay: number) {
    const own = setTimeout(async () => {
      const isSignedIn = await poll().catch(() => null)
      // Another session may have started meanwhile.
      if (timer !== own) return
      timer = undefined
      if (isSignedIn === null) schedule(Math.min(delay * 2, LONGEST_MS))
      else onReconnect(isSignedIn)
    }, delay)
    timer = own
    own.unref()
  }

  const stop = () => {
    clearTimeout(timer)
    timer = undefined
  }
  return {
    start() {
      stop()
      schedule(FIRST_MS)
    },
    stop,
  }
}
