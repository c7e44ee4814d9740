/*
 * Shows the latest orders in a table, with a choice of how many to load. The limit comes from the
 * page's query and goes into the request; picking another one calls choose and leaves the present
 * table as it is.
 */
import type { DeskOrder } from '../../data/records.js'
import { el } from './element.js'
import { number, shortDay, won } from './format.js'
import { choices, heading, linkButton, table } from './parts.js'
import { read } from './requests.js'
import type { View } from './router.js'

/**
 * Kept as text because choices compares them strictly with the text from the query.
 */
const LIMITS = ['20', '200', '400', '1000']

export const showOrders: View = async ({ query, signal, choose }) => {
  const limit = query.get('limit') ?? '400'
  // A limit outside LIMITS is still sent, and then no button appears pressed. Encoding keeps a
  // character such as & from starting another parameter.
  const { items } = await read<{ items: DeskOrder[] }>(`/api/orders?limit=${encodeURIComponent(limit)}`, signal)
  return {
    title: '주문',
    content: [
      heading('주문', `최근 주문 ${number(items.length)}건이에요.`, linkButton('/orders/alerts', '알림 설정')),
      choices(
        'limit',
        '보이는 주문 수',
        LIMITS.map((value) => [value, `${number(Number(value))}건`]),
        limit,
        (value) => choose('limit', value),
      ),
      table(
        '주문 목록',
        [
          { name: '주문 번호', value: (order) => order.number },
          { name: '날짜', value: ({ day }) => shortDay(day), isExtra: true },
          {
            name: '고객',
            // Only the last four characters of the phone number are put on the page.
            value: ({ customer, phone }) =>
              el('span', { class: 'two-lines customer' }, customer, el('small', {}, `끝자리 ${phone.slice(-4)}`)),
          },
          { name: '상품', value: (order) => order.items },
          { name: '금액', value: ({ total }) => won(total), isNumber: true },
        ],
        items,
      ),
    ],
  }
}
