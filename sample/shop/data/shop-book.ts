import type { Shop } from './records.js'

/** What is particular to one shop; everything else about it is worked out from this. */
export interface ShopBook {
  shop: Shop
  ordersADay: number
  members: number
  products: { name: string; price: number; weight: number }[]
  /** One sales theme for each month, January first. */
  themes: { name: string; copy: string; discount: number }[]
  ads: { name: string; objective: string; sets: { name: string; audience: string; dailyBudget: number }[] }[]
  inquiries: { subject: string; text: string; answer: string }[]
}
