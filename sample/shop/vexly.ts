/*
 * Keeps chats in memory, in one list for each pair of member and shop, created with a first chat
 * when it is first asked for.
 */
import { newLongId } from '../shared/http.js'
import type { ShopData } from './data/shops.js'

interface Chat {
  id: string
  title: string
  updatedAt: string
  messages: unknown[]
}

/** The conversations on the members' phones, newest first. Each member begins with one for each shop. */
export function createVexly(now: () => number) {
  const chats = new Map<string, Chat[]>()
  const create = (title: string, messages: unknown[]): Chat => ({
    id: newLongId(),
    title,
    updatedAt: new Date(now()).toISOString(),
    messages,
  })

  // Needs a shop with at least one product, since the text names the first.
  const firstChat = ({ products }: ShopData) =>
    create('주말 쿠폰 아이디어', [
      { role: 'user', text: '이번 주말에 쿠폰을 하나 걸까 하는데, 어떤 상품이 좋을까?' },
      {
        role: 'assistant',
        text: `'${products[0]!.name}'에 10% 쿠폰을 권해요. 컴퓨터에서 "10% 쿠폰 만들어줘"라고 말해 주세요.`,
      },
    ])

  return {
    create,
    of(memberId: string, shop: ShopData): Chat[] {
      const key = `${memberId}:${shop.shop.id}`
      if (!chats.has(key)) chats.set(key, [firstChat(shop)])
      // Hands out the stored array itself, so a chat from create, which stores nothing, is kept
      // once the caller inserts it here.
      return chats.get(key)!
    },
  }
}
