import { readAdDays, readAds } from './ads.js'
import { createAssets } from './assets.js'
import { dayOf } from './calendar.js'
import { createCampaigns } from './campaigns.js'
import { createCoupons } from './coupons.js'
import { damsol } from './damsol.js'
import { createHistory } from './history.js'
import { type Kept, keepNothing } from './kept.js'
import { createMessages } from './messages.js'
import { createOrderDesk } from './order-desk.js'
import { readOrders } from './orders.js'
import type { Member, Shop } from './records.js'
import { createReports } from './reports.js'
import { saebomgyeol } from './saebomgyeol.js'
import type { ShopBook } from './shop-book.js'
import { createSignals } from './signals.js'

const BOOKS = [saebomgyeol, damsol]

export const MEMBERS: (Member & { shopIds: string[] })[] = [
  { id: 'm1', name: '김서연', role: '대표', email: 'seoyeon@saebomgyeol.example', shopIds: ['saebomgyeol', 'damsol'] },
  { id: 'm2', name: '박도윤', role: '마케터', email: 'doyun@saebomgyeol.example', shopIds: ['saebomgyeol'] },
]

function createShop(book: ShopBook, shopNumber: number, kept: Kept, now: () => number) {
  const watchers = new Set<() => void>()
  const changed = () => {
    for (const watcher of watchers) watcher()
  }
  const history = createHistory(book, now)
  const coupons = createCoupons(book, history, kept, now, changed)
  const campaigns = createCampaigns(book, history, coupons, kept, now, changed)
  const messages = createMessages(book, history, kept, now, changed)
  return {
    shop: book.shop,
    coupons,
    campaigns,
    messages,
    reports: createReports(book, history, coupons, now),
    signals: createSignals(book, shopNumber, { coupons, campaigns, messages, history }, kept, now, changed),
    /** Advertising of the last `days` days. */
    ads: (days: number) => readAds(book, history, dayOf(now()) - days + 1, dayOf(now())),
    /** Single orders, and single days of the ad sets, between two days. */
    orders: (from: number, to: number) => readOrders(book, { history, coupons, campaigns }, from, to),
    adDays: (from: number, to: number) => readAdDays(book, history, from, to),
    products: book.products,
    orderDesk: createOrderDesk(book, { history, coupons, campaigns }, kept, now),
    assets: createAssets(kept, changed),

    /** Calls `watcher` after every change until the returned function is called. */
    watch(watcher: () => void) {
      watchers.add(watcher)
      return () => watchers.delete(watcher)
    },
  }
}

/** All operations of one shop, shared by pages and tools. */
export type ShopData = ReturnType<typeof createShop>

/** The sample's two shops. Callers pass the member, and only get the shops that the member may see. */
export function createShops(now: () => number, keep: (shopId: string) => Kept = () => keepNothing) {
  const shops = BOOKS.map((book, index) => createShop(book, index, keep(book.shop.id), now))
  const member = (memberId: string) => MEMBERS.find(({ id }) => id === memberId) ?? null
  const mayOpen = (memberId: string, shopId: string) => member(memberId)?.shopIds.includes(shopId)
  return {
    member,

    /** An upload's random id is enough to use it. */
    upload: (id: string) => shops.map(({ assets }) => assets.upload(id)).find(Boolean) ?? null,

    shopsOf: (memberId: string): Shop[] => shops.map(({ shop }) => shop).filter(({ id }) => mayOpen(memberId, id)),

    open: (memberId: string, shopId: string): ShopData | null =>
      shops.find(({ shop }) => shop.id === shopId && mayOpen(memberId, shopId)) ?? null,
  }
}

export type Shops = ReturnType<typeof createShops>
