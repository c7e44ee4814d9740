import type { ProductLink } from '../../product/product-link.js'
import type { IdentityWatch } from './identity-watch.js'

const FIRST_MS = 3_000
const LONGEST_MS = 60_000

/**
 * Looks after a shop that didn't answer when a session started: an agent reads its tools only once, at its start.
 * `onBack` hears once that the shop answers again, and whether somebody is signed in.
 */
export function createShopReturn(
  {
    link,
    identity,
  }: { link: Pick<ProductLink, 'servers' | 'count'>; identity: Pick<IdentityWatch, 'refreshIdentityBaseline'> },
  onBack: (isSignedIn: boolean) => void,
) {
  let timer: NodeJS.Timeout | undefined

  async function look() {
    const [servers] = await Promise.all([link.servers(), identity.refreshIdentityBaseline()])
    if (servers && (await link.count()) === null) throw new Error('the tools are still away')
    return servers !== null
  }

  function wait(delay: number) {
    const own = setTimeout(async () => {
      const answer = await look().catch(() => null)
      // Another session may have started meanwhile.
      if (timer !== own) return
      timer = undefined
      if (answer === null) wait(Math.min(delay * 2, LONGEST_MS))
      else onBack(answer)
    }, delay)
    timer = own
    own.unref()
  }

  const stop = () => {
    clearTimeout(timer)
    timer = undefined
  }
  return {
    wait() {
      stop()
      wait(FIRST_MS)
    },
    stop,
  }
}
