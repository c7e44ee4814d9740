import { DISCONNECTED } from '../../product/product-link.js'
import { profiledUrl } from '../../product/search-profile.js'
import { messageOf } from '../../shared/message-of.js'
import type { McpServerEntry } from '../../shared/sessions.js'
import { SHOP_SERVER } from '../../shared/transcript/tool-titles.js'
import type { TaskContext } from '../task-context.js'
import type { TaskShop } from './task-shop.js'

/** Returns the shop's tool servers for a new session, which starts without them too. `isUnreachable`: retry later. */
export async function openShopServers(
  { link, identity }: Pick<TaskShop, 'link' | 'identity'>,
  { state, notice, sendToChat }: Pick<TaskContext, 'state' | 'notice' | 'sendToChat'>,
): Promise<{ servers: McpServerEntry[]; isUnreachable: boolean }> {
  const { vendor } = state.get()
  try {
    // The tools work for the member and shop that this call stores.
    const [early, isOther] = await Promise.all([link.currentMcpServers(), identity.refreshIdentityBaseline()])
    // The first token may belong to the previous login, or there was none because the member has signed in only now.
    const found = isOther || !early ? await link.currentMcpServers() : early
    if (!found) {
      sendToChat('agent.onAuthRequired', {})
      state.set({ wrenfield: { ...DISCONNECTED, error: null } })
    }
    const servers = (found ?? []).map((server) =>
      'url' in server && server.name === SHOP_SERVER ? { ...server, url: profiledUrl(vendor, server.url) } : server,
    )
    return { servers, isUnreachable: false }
  } catch (error) {
    const message = messageOf(error)
    notice(`렌필드 연결 실패: ${message}`)
    state.set({ wrenfield: { ...DISCONNECTED, error: message } })
    return { servers: [], isUnreachable: true }
  }
}
