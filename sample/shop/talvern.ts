import type { IncomingMessage, ServerResponse } from 'node:http'
import { dayOf, monthAround } from './data/calendar.js'
import type { ShopData, Shops } from './data/shops.js'
import { HttpError, readJson, sendJson } from './http.js'
import type { Sessions } from './session.js'
import { createSigner } from './signer.js'

interface Parts {
  key: string
  now: () => number
  shops: Shops
  sessions: Sessions
  /** Whose e-mail address and password these are. */
  memberIdOf: (email: unknown, password: unknown) => string | null
}

/** What the agent server has learnt about a shop, by the words that call for it. */
const NOTES: { words: RegExp; write: (shop: ShopData, now: () => number) => string }[] = [
  {
    words: /쿠폰|할인/,
    write({ coupons }) {
      const best = coupons.list().reduce((one, other) => (other.used > one.used ? other : one))
      return `지금까지 가장 많이 쓰인 쿠폰은 '${best.name}'이에요(사용 ${best.used}건).`
    },
  },
  {
    words: /캠페인|메시지|발송|알림톡/,
    write: () => '메시지는 화요일 오전 10시 30분에 보내 왔어요. 받는 고객은 대개 최근 구매 고객이에요.',
  },
  {
    words: /광고|메타|ROAS/i,
    write({ ads }) {
      const [best] = ads(30).sort((one, other) => other.revenue / other.spend - one.revenue / one.spend)
      return `최근 30일 동안 광고비 대비 매출이 가장 좋은 캠페인은 '${best!.name}'이에요.`
    },
  },
  {
    words: /매출|주문|이번 달/,
    write({ orders }, now) {
      const { first, last } = monthAround(dayOf(now()), -1)
      return `지난달 주문은 ${orders(first, last).length}건이었어요.`
    },
  },
]

/** The agent server's part for the desktop app: a login for the device, and knowledge for a turn. */
export function createTalvern({ key, now, shops, sessions, memberIdOf }: Parts) {
  const tokens = createSigner(key, 'device')

  function sendLogin(response: ServerResponse, memberId: string | null | undefined) {
    const member = memberId && shops.member(memberId)
    if (!member) throw new HttpError(401, 'signed_out', '렌필드에 다시 로그인해 주세요.')
    const own = shops.shopsOf(member.id).map(({ id, koreanName }) => ({ tenantId: id, name: koreanName }))
    sendJson(response, 200, {
      token: tokens.write({ memberId: member.id }),
      member: { id: member.id, name: member.name, role: 'customer', shops: own },
    })
  }

  function shopFor(request: IncomingMessage, tenantId: unknown) {
    const device = tokens.read<{ memberId: string }>((request.headers.authorization ?? '').replace('Bearer ', ''))
    if (!device) throw new HttpError(401, 'signed_out', '다시 연결해 주세요.')
    const shop = shops.open(device.memberId, String(tenantId))
    if (!shop) throw new HttpError(400, 'unknown_shop', '이 기기로 볼 수 없는 쇼핑몰이에요.')
    return shop
  }

  return {
    routes: {
      async 'POST /app/v1/login/desktop'(request: IncomingMessage, response: ServerResponse) {
        const { cookie } = await readJson(request)
        sendLogin(response, sessions.of({ headers: { cookie: String(cookie) } })?.memberId)
      },
      async 'POST /app/v1/login'(request: IncomingMessage, response: ServerResponse) {
        const { email, password } = await readJson(request)
        sendLogin(response, memberIdOf(email, password))
      },
      async 'POST /app/v1/shop'(request: IncomingMessage, response: ServerResponse) {
        const { shop } = shopFor(request, (await readJson(request)).tenantId)
        sendJson(response, 200, { ok: true, shopId: shop.id })
      },
      async 'POST /app/v1/knowledge/context'(request: IncomingMessage, response: ServerResponse) {
        const { query, tenantId } = await readJson(request)
        const shop = shopFor(request, tenantId)
        const notes = NOTES.filter(({ words }) => words.test(String(query))).map(({ write }) => write(shop, now))
        sendJson(response, 200, {
          text: notes.map((note) => `- ${note}`).join('\n'),
          scope: 'shop',
          tenantId,
          refs: [],
        })
      },
    },
  }
}
