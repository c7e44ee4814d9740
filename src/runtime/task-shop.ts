import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { createProductLink } from '../product/product-link.js'
import { type NamedShop, writeShopPin } from '../product/shop-pin.js'
import { type IdentityAnswer, tenantLabel } from '../sessions/identity-restart.js'
import type { AppContext } from './app-context.js'
import { createIdentityWatch } from './identity-watch.js'
import type { ProductView } from './product-view.js'
import type { TaskContext } from './task-context.js'
import type { TaskConversation } from './task-conversation.js'

/** The shop that the user has opened in the web app. */
function shopOf(answer: IdentityAnswer | null): NamedShop | null {
  const id = answer?.tenant?.tenantId
  return id ? { tenantId: String(id), name: tenantLabel(answer) } : null
}

/** Connects a task with the shop in its web app: the shop's tools, and whose they are. */
export function createTaskShop(
  { config, productLogin, userDataDir }: AppContext,
  { id, state }: TaskContext,
  {
    product,
    conversation,
    onChange,
  }: {
    product: ProductView
    conversation: TaskConversation
    /** Another account or shop: the agent needs a session of its own for it. */
    onChange(previous: string | null): void
  },
) {
  const { cookies } = product.page.session
  const folder = join(userDataDir, 'task-runtime', id)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const link = createProductLink({
    config,
    login: productLogin,
    folder,
    cookies,
    onState: (change) => state.set({ wrenfield: change }),
  })
  const identity = createIdentityWatch({
    wrenfieldUrl: config.wrenfieldUrl,
    cookies,
    request: link.request,
    onCookie: link.webSessionChanged,
    onAnswer(answer) {
      const shop = shopOf(answer)
      conversation.workFor(shop)
      try {
        writeShopPin(folder, { pinned: conversation.pinnedShop(), answer: shop })
      } catch (error) {
        console.warn('[cookie] 현재 몰 파일 갱신 실패:', (error as Error).message)
      }
    },
    onChange,
  })
  return {
    link,
    identity,
    dispose() {
      identity.dispose()
      link.dispose()
    },
  }
}

export type TaskShop = ReturnType<typeof createTaskShop>
