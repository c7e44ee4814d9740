/*
 * Checks how the next pin is put together from the conversation's shop, the account's answer and
 * the file's current content. The id comes from the first of them that has one. While a shop is
 * pinned, a name counts only if it belongs to that same id, so shop 7 never gets the name of shop
 * 90.
 */
import { expect, test } from 'vitest'
import { nextShopPin } from './shop-pin.js'

const shop = (tenantId: string | null, name: string | null) => ({ tenantId, name })
const pin = (tenantId: string | null, shopName: string | null) => ({ tenantId, shopName })

test.each([
  {
    now: "the conversation's shop stays",
    pinned: shop('7', '7번몰'),
    answer: shop('90', '90번몰'),
    next: pin('7', '7번몰'),
  },
  {
    now: 'its name comes from the account',
    pinned: shop('7', null),
    answer: shop('7', '7번몰'),
    next: pin('7', '7번몰'),
  },
  {
    now: 'or from before',
    pinned: shop('7', null),
    answer: shop('90', '90번몰'),
    current: pin('7', '7번몰'),
    next: pin('7', '7번몰'),
  },
  {
    now: 'a shop without a name gets one, or nothing would be refused',
    pinned: shop('7', null),
    answer: null,
    next: pin('7', '쇼핑몰 7'),
  },
  {
    now: 'a free conversation follows the account',
    pinned: null,
    answer: shop('90', '90번몰'),
    current: pin('7', '7번몰'),
    next: pin('90', '90번몰'),
  },
  {
    now: 'signing out forgets no shop',
    pinned: null,
    answer: null,
    current: pin('7', '7번몰'),
    next: pin('7', '7번몰'),
  },
  { now: 'nobody knows a shop yet', pinned: null, answer: null, next: pin(null, null) },
])('$now', ({ pinned, answer, current = null, next }) => {
  // Without `current` a case behaves as if the file were missing or invalid.
  expect(nextShopPin(current, pinned, answer)).toEqual(next)
})
