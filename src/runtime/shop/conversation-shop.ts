import { type NamedShop, type ShopPin, unnamedShop, writeShopPin } from '../../product/shop-pin.js'
import { messageOf } from '../../shared/message-of.js'
import type { CardShop } from '../../shared/task-cards.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'

const nameOf = ({ name, tenantId }: NamedShop) => name ?? unnamedShop(tenantId)

/**
 * Owns the rule that the agent never acts on another shop than the one the user meant: a conversation gets the shop
 * that was open when a request was sent, and keeps it. The proxy enforces what is written to the pin file here.
 */
export function createConversationShop(
  folder: string,
  conversation: Pick<TaskConversation, 'pinnedShop' | 'pinShop' | 'record'>,
  notice: TaskContext['notice'],
) {
  /** The shop that is open in the web app. */
  let shown: NamedShop | null = null
  let pin: ShopPin | null = null
  /** The tools have run before any shop was known, perhaps for another shop than the conversation will get. */
  let ranWithoutShop =
    !conversation.pinnedShop() && Boolean(conversation.record()?.items?.some((item) => item?.kind === 'tools'))
  /** The running request has pinned the conversation to its shop, after tools had run without one. */
  let isLate = false
  let requestSent = () => {}
  /** For the end of a notice. The newest one has replaced those before it. */
  const nextRequest = () => new Promise<void>((done) => (requestSent = done))

  function writeProxyShopFile() {
    const pinned = conversation.pinnedShop()
    // Work that began without a shop must not move to one that the user opens meanwhile.
    if (!pinned && ranWithoutShop) return
    try {
      pin = writeShopPin(folder, { pinned, answer: shown })
    } catch (error) {
      console.warn('[cookie] 현재 몰 파일 갱신 실패:', messageOf(error))
    }
  }
  // The tools must not run for any shop until the server has confirmed who is signed in.
  if (conversation.pinnedShop()) writeProxyShopFile()

  /** The names of both shops when the web app shows another one than the conversation's; null otherwise. */
  function otherShop() {
    if (!shown || !pin?.shopName || pin.tenantId === shown.tenantId) return null
    return { own: pin.shopName, shown: nameOf(shown) }
  }

  function noticeOtherShop() {
    const other = otherShop()
    if (other) notice(`이 대화는 '${other.own}' 일을 이어서 해요. '${other.shown}' 일은 새 대화에서 부탁해 주세요.`)
  }

  return {
    /** The conversation's shop; before its first request, the one on screen. */
    current: () => conversation.pinnedShop() ?? shown,

    otherShop,
    nextRequest,

    /** The shop that the empty chat's cards are for. */
    cardShop(): CardShop {
      const { tenantId = null, name = null } = conversation.pinnedShop() ?? shown ?? {}
      return { shop: tenantId, shopName: name || (tenantId === shown?.tenantId && shown.name) || null }
    },

    /** Called with every answer of the server; `isChange`: another member or shop than before. */
    setShownShop(next: NamedShop | null, isChange: boolean) {
      const before = otherShop()
      shown = next
      writeProxyShopFile()
      if (shown && isChange && ranWithoutShop) {
        notice(
          `다음 요청부터 이 대화는 '${nameOf(shown)}' 일을 해요. 다른 쇼핑몰 일이었다면 먼저 그 쇼핑몰을 열어 주세요.`,
          nextRequest(),
        )
      } else if (otherShop()) {
        if (isChange) noticeOtherShop()
      } else if (before && shown) {
        notice('이 대화의 쇼핑몰이 다시 열렸어요.', nextRequest())
      }
    },

    /**
     * Called when the user has agreed to another login for the tools: a conversation without a shop no longer works for
     * the one that was open before.
     */
    forgetShown() {
      if (!conversation.pinnedShop() && !shown) pin = writeShopPin(folder, { pinned: null, answer: null, forget: true })
    },

    /** Called for every accepted request: pins a conversation without a shop to the one on screen. */
    pinToShownShop() {
      isLate = ranWithoutShop && shown !== null
      requestSent()
      // Another notice may have replaced it since.
      noticeOtherShop()
      if (conversation.pinnedShop() || !shown) return
      ranWithoutShop = false
      conversation.pinShop(shown)
      writeProxyShopFile()
    },

    /** A request is sent with the shop's tools, though no shop is known. */
    runWithoutShop() {
      ranWithoutShop = true
    },

    /** The prompt's note about the shop; without it the user could take an answer for one about another shop. */
    promptNote(): string {
      const other = otherShop()
      const own = JSON.stringify(pin?.shopName)
      if (other) {
        return `[이 대화의 쇼핑몰: ${own}. 화면에 열린 쇼핑몰: ${JSON.stringify(other.shown)}. 렌필드 MCP 도구는 이 대화의 쇼핑몰에서 실행된다. screen_*·form_* 도구는 화면에 열린 쇼핑몰을 읽기만 하고 누르거나 입력하지 않는다. 답할 때 어느 쇼핑몰의 일인지 밝힌다.]\n`
      }
      return isLate
        ? `[이 대화의 쇼핑몰: ${own}. 앞의 작업은 다른 쇼핑몰의 일이었을 수 있으므로 이어서 바꾸기 전에 이 쇼핑몰이 맞는지 사용자에게 확인한다.]\n`
        : ''
    },
  }
}
