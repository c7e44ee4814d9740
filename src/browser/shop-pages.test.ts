import { expect, it } from 'vitest'
import { isShopPage } from './shop-pages.js'

const places = { webApp: 'https://app.example', login: 'https://eclogin.cafe24.com/Shop/' }

it.each([
  ['https://app.example/crm', true],
  ['https://eclogin.cafe24.com/Shop/?url=x', true],
  ['https://myshop.cafe24.com/disp/admin/shop1/main', true],
  ['https://myshop.cafe24.com/admin/php/orders.php', true],
  // What any seller can put there.
  ['https://other.cafe24.com/web/upload/disp/admin/offer.html', false],
  ['https://other.cafe24.com/disp/admin-offer.html', false],
  ['https://cafe24.com.example/disp/admin/', false],
])('%s', (url, isOwn) => {
  expect(isShopPage(url, places)).toBe(isOwn)
})
