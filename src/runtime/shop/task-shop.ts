import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { withTimeout } from '../../base/with-timeout.js'
import { buildCookieHeader } from '../../product/desktop-token.js'
import { createProductLink } from '../../product/product-link.js'
import { type NamedShop, type ShopPin, writeShopPin } from '../../product/shop-pin.js'
import { type IdentityAnswer, tenantLabel } from '../../sessions/identity-restart.js'
import type { Services } from '../services.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'
import type { ProductView } from '../views/product-view.js'
import { createIdentityWatch } from './identity-watch.js'
import { createShopKnowledge } from './shop-knowledge.js'

/** A request of the user doesn't wait any longer for a shop that doesn't answer. */
const SETTLE_MS = 3_000
const UNKNOWN_SHOP = '지금 열려 있는 쇼핑몰을 확인하지 못했어요. 잠시 뒤 다시 보내 주세요.'

/** The shop that the user has opened in the web app. */
function shopOf(answer: IdentityAnswer | null): NamedShop | null {
  const id = answer?.tenant?.tenantId
  return id ? { tenantId: String(id), name: tenantLabel(answer) } : null
}

/** Connects a task with the shop in its web app: the shop's tools, and whose they are. */
export function createTaskShop(
  services: Pick<Services, 'shell' | 'config' | 'productLogin' | 'userDataDir' | 'recordUrgent'>,
  { id, state, notice, features }: TaskContext,
  {
    product,
    conversation,
    onChange,
  }: {
    product: ProductView
    conversation: TaskConversation
    /** Another account or shop: the agent needs a session of its own for it. */
    onChange(change: { isOtherMember: boolean }): void
  },
) {
  const { config, productLogin, userDataDir } = services
  const { cookies } = product.page.session
  const folder = join(userDataDir, 'task-runtime', id)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  /** What the web app shows now, and what the agent's tools work for. */
  let shown: NamedShop | null = null
  let pin: ShopPin | null = null

  function writeProxyShopFile() {
    try {
      pin = writeShopPin(folder, { pinned: conversation.pinnedShop(), answer: shown })
    } catch (error) {
      console.warn('[cookie] 현재 몰 파일 갱신 실패:', (error as Error).message)
    }
  }
  // The tools must not run for any shop while the server can't say who is signed in.
  if (conversation.pinnedShop()) writeProxyShopFile()

  /** The names of two shops when the web app shows another one than the conversation's. */
  function otherShop() {
    if (!shown || !pin?.shopName || pin.tenantId === shown.tenantId) return null
    return { own: pin.shopName, shown: shown.name ?? `쇼핑몰 ${shown.tenantId}` }
  }

  const link = createProductLink({
    config,
    login: productLogin,
    folder,
    cookies,
    onState: (change) => state.set({ wrenfield: change }),
  })
  const knowledge = createShopKnowledge(services, {
    getCookie: async () => buildCookieHeader(await cookies.get({ url: config.wrenfieldUrl })),
    getTenantId: () => (conversation.pinnedShop() ?? shown)?.tenantId ?? null,
  })
  const identity = createIdentityWatch({
    wrenfieldUrl: config.wrenfieldUrl,
    cookies,
    request: link.request,
    onCookie: link.webSessionChanged,
    onAnswer(answer, step) {
      const before = otherShop()
      shown = shopOf(answer)
      conversation.workFor(shown)
      writeProxyShopFile()
      knowledge.follow(step)
      if (step.key) features().setup.signedIn()
      const other = otherShop()
      if (other && step.previous !== step.key) {
        notice(`이 대화는 '${other.own}' 일을 이어서 해요. '${other.shown}' 일은 새 대화에서 부탁해 주세요.`)
      } else if (before && shown && !other) {
        notice('이 대화의 쇼핑몰이 다시 열렸어요.')
      }
    },
    onChange,
  })

  return {
    link,
    identity,
    knowledge,
    otherShop,

    /**
     * Before a request goes to the agent: what the user has just changed in the web app counts for it. Answers what
     * stands against the request, if anything.
     */
    async prepareTurn(): Promise<string | null> {
      // The first request decides for which shop the conversation works.
      if (!conversation.pinnedShop()) identity.look()
      const ready = link.prepareTurn().finally(identity.settled)
      await withTimeout(ready, SETTLE_MS, '렌필드 서버가 제때 답하지 않았어요.').catch((error) =>
        console.warn('[product] 로그인을 확인하지 못했어요:', error.message),
      )
      // The user may have left the shop that was last seen, and the conversation would stay with it for good.
      const isUnsure = shown && identity.isOutdated() && !conversation.pinnedShop()
      return isUnsure ? UNKNOWN_SHOP : null
    },

    dispose() {
      identity.dispose()
      knowledge.dispose()
      link.dispose()
    },
  }
}

export type TaskShop = ReturnType<typeof createTaskShop>
