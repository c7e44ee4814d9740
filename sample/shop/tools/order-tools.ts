/*
 * Builds the list of read-only tools that answer questions about a shop's orders, customers and
 * products. The order tools turn the call's dates into a pair of day numbers with periodOf, fetch
 * that period's orders from the shop, then filter or fold them in memory. Wrong dates therefore
 * end the call with a refusal before an order is read. The two product tools take no dates and map
 * the shop's product list directly.
 */
import { dayOf, dayText } from '../data/calendar.js'
import { sum } from '../data/figures.js'
import { found, PERIOD, periodOf, type ShopTool } from './tool.js'

/**
 * `as const` keeps the scope a literal type; widened to string, it would not fit the Scope that
 * ShopTool asks for.
 */
const shared = { category: '주문·고객', scope: 'shop:read' } as const

/** As a shop's editor writes them: with the styles in every line. */
const detailPage = (product: string) =>
  Array.from({ length: 80 }, (_, place) => {
    const style = 'font-family: Pretendard, sans-serif; font-size: 16px; line-height: 1.8; color: rgb(51, 51, 51)'
    // Places count from 0, so the paragraphs are numbered 1 to 80.
    return `<p style="text-align: center"><span style="${style}">${product} 이야기 ${place + 1}</span></p>`
  }).join('\n')

/** Single orders, customers and products: the long lists. */
export const ORDER_TOOLS: ShopTool[] = [
  {
    ...shared,
    name: 'list_orders',
    title: '주문 목록',
    description: '기간의 모든 주문을 오래된 순서로 줍니다.',
    properties: PERIOD,
    run(call) {
      const { from, to, text } = periodOf(call)
      // Copies six named fields, so a field added to the order record stays out of this answer
      // until it is listed here. Nothing sorts here: the order is the one shop.orders gives.
      const orders = call.shop.orders(from, to).map(({ number, day, customer, items, total, source }) => {
        return { number, day, customer, items, total, source }
      })
      return { message: `${text} 주문 ${orders.length}건이에요.`, data: { orders } }
    },
  },
  {
    ...shared,
    name: 'get_order',
    title: '주문 한 건 조회',
    description: '주문 번호로 주문 한 건을 자세히 봅니다.',
    properties: { ...PERIOD, number: { type: 'string', description: '주문 번호' } },
    required: ['number'],
    run(call) {
      const { from, to } = periodOf(call)
      // Searches only within the period. Without dates that is the last thirty days, so an older
      // order is refused by found even when its number is right.
      const order = call.shop.orders(from, to).find(({ number }) => number === call.values.number)
      return { message: '주문이에요.', data: { order: found(order, '이 기간에서 주문을') } }
    },
  },
  {
    ...shared,
    name: 'search_orders',
    title: '주문 찾기',
    description: '고객 이름, 상품, 쿠폰 이름으로 주문을 찾습니다.',
    properties: { ...PERIOD, query: { type: 'string', description: '찾을 말' } },
    required: ['query'],
    run(call) {
      const { from, to, text } = periodOf(call)
      const wanted = String(call.values.query)
      // The line breaks between the fields keep a search word from matching across the end of one
      // field and the start of the next. An order without a coupon adds nothing to the text. The
      // match is case-sensitive.
      const orders = call.shop
        .orders(from, to)
        .filter(({ customer, items, coupon }) => `${customer}\n${items}\n${coupon ?? ''}`.includes(wanted))
      return { message: `${text}에서 주문 ${orders.length}건을 찾았어요.`, data: { orders } }
    },
  },
  {
    ...shared,
    name: 'list_customers',
    title: '구매 고객 목록',
    description: '기간에 산 고객을 많이 산 순서로 줍니다.',
    properties: PERIOD,
    run(call) {
      const { from, to, text } = periodOf(call)
      // Keyed by customer number, so two customers with the same name stay separate.
      const customers = new Map<
        number,
        { customerId: number; name: string; orders: number; total: number; lastDay: string }
      >()
      for (const { customerId, customer: name, total, day } of call.shop.orders(from, to)) {
        // The first order of a customer starts from zero and then goes through the same addition
        // as later ones: orders of 10,000 and 25,000 give orders 2 and total 35,000. Since lastDay
        // is overwritten each time, it is the latest day only while orders arrive oldest first.
        const known = customers.get(customerId) ?? { customerId, name, orders: 0, total: 0, lastDay: day }
        customers.set(customerId, { ...known, orders: known.orders + 1, total: known.total + total, lastDay: day })
      }
      const list = [...customers.values()].sort((one, other) => other.total - one.total)
      return { message: `${text}에 산 고객 ${list.length}명이에요.`, data: { customers: list } }
    },
  },
  {
    ...shared,
    name: 'get_customer_orders',
    title: '고객 한 명의 주문',
    description: '고객 번호로 그 고객의 주문을 봅니다.',
    properties: { ...PERIOD, customerId: { type: 'integer' } },
    required: ['customerId'],
    run(call) {
      const { from, to } = periodOf(call)
      // Compares without conversion, so a number sent as text matches nothing. A customer with no
      // orders in the period gives an empty list, not a refusal.
      const orders = call.shop.orders(from, to).filter(({ customerId }) => customerId === call.values.customerId)
      const data = { total: sum(orders, ({ total }) => total), orders }
      return { message: `주문 ${orders.length}건이에요.`, data }
    },
  },
  {
    ...shared,
    name: 'preview_crm_segment',
    title: '세그먼트 미리 보기',
    description: '구매 조건에 맞는 고객이 몇 명인지 봅니다. 저장하지 않습니다.',
    properties: {
      days: { type: 'integer', description: '최근 며칠' },
      minimumOrders: { type: 'integer', description: '최소 주문 수' },
    },
    run({ shop, now, values: { days = 30, minimumOrders = 1 } }) {
      // Today counts as one of the days: 30 days start at today minus 29. Passing the start
      // through periodOf ends the period today and refuses one that reaches back beyond the kept
      // history, or a count of 0, which would start tomorrow.
      const { from, to } = periodOf({ now, values: { from: dayText(dayOf(now()) - Number(days) + 1) } })
      const orders = new Map<number, number>()
      for (const { customerId } of shop.orders(from, to)) orders.set(customerId, (orders.get(customerId) ?? 0) + 1)
      // Customers without an order in the period are not in the map, so a minimum of 0 gives the
      // same size as 1.
      const size = [...orders.values()].filter((count) => count >= Number(minimumOrders)).length
      return { message: `조건에 맞는 고객은 ${size}명이에요.`, data: { size } }
    },
  },
  {
    ...shared,
    name: 'list_products',
    title: '상품 목록',
    description: '파는 상품과 가격을 줍니다.',
    run: ({ shop }) => ({
      message: `상품 ${shop.products.length}개예요.`,
      data: { products: shop.products.map(({ name, price }) => ({ name, price })) },
    }),
  },
  {
    ...shared,
    name: 'list_product_pages',
    title: '상품 상세 페이지 목록',
    description: '상품마다 상세 페이지의 HTML을 줍니다.',
    run: ({ shop }) => ({
      message: `상세 페이지 ${shop.products.length}개예요.`,
      data: { products: shop.products.map(({ name, price }) => ({ name, price, page: { html: detailPage(name) } })) },
    }),
  },
]
