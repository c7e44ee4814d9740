/*
 * Answers the desktop app's hub requests for one member and one shop at a time. Either login route
 * ends in sendLogin, which hands out a signed device token. The other routes read that token from
 * the authorization header through memberOf, and shopFor then settles which of the member's shops
 * is meant. Conversations are held by vexly, while skills and knowledge notes are worked out from
 * the shop's data for each request.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { HttpError, readJson, sendJson } from '../shared/http.js'
import { createSigner } from '../shared/signer.js'
import { dayOf, monthAround } from './data/calendar.js'
import type { ShopData, Shops } from './data/shops.js'
import type { Sessions } from './session.js'
import { skillsOf } from './skills.js'
import { createVexly } from './vexly.js'

interface TalvernDependencies {
  key: string
  now: () => number
  shops: Shops
  sessions: Sessions
  /** Whose e-mail address and password these are. */
  memberIdOf: (email: unknown, password: unknown) => string | null
}

/** The hub's knowledge about a shop, by the words in a request that it belongs to. */
const NOTES: { words: RegExp; write: (shop: ShopData, now: () => number) => string }[] = [
  {
    words: /쿠폰|할인/,
    // A tie keeps the earlier coupon: with 3, 5 and 5 uses, the second one wins. Without a
    // starting value, reduce throws on an empty list, so the shop needs at least one coupon.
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
      // Ranks by revenue per amount spent, not by revenue: 300 earned from 100 (3) comes before
      // 500 from 250 (2). The list must not be empty, since the next line reads the first entry's
      // name.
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

/** The hub rejects this member's web login, so the member has to enter the password once. */
const NEEDS_PASSWORD = 'm2'
/**
 * 1,048,576, passed to readJson by the two routes whose body carries a whole conversation.
 */
const LONGEST_CONVERSATION = 1024 * 1024

/** The hub's part for the desktop app: a login for the device, knowledge, skills and Vexly. */
export function createTalvern({ key, now, shops, sessions, memberIdOf }: TalvernDependencies) {
  // The token names the member but no shop, so later requests have to say which shop they mean.
  const tokens = createSigner(key, 'device')
  const vexly = createVexly(now)

  // Takes a missing id as well, so the cookie login can pass on its result unchecked; a missing or
  // unknown member ends in the same 401.
  function sendLogin(response: ServerResponse, memberId: string | null | undefined) {
    const member = memberId && shops.member(memberId)
    if (!member) throw new HttpError(401, 'signed_out', '렌필드에 다시 로그인해 주세요.')
    const own = shops.shopsOf(member.id).map(({ id, koreanName }) => ({ tenantId: id, name: koreanName }))
    sendJson(response, 200, {
      token: tokens.write({ memberId: member.id }),
      member: { id: member.id, name: member.name, role: 'customer', shops: own },
    })
  }

  function memberOf(request: IncomingMessage) {
    const device = tokens.read<{ memberId: string }>((request.headers.authorization ?? '').replace('Bearer ', ''))
    if (!device) throw new HttpError(401, 'signed_out', '다시 연결해 주세요.')
    return device.memberId
  }

  // The conversation routes take the shop from a header; the others take tenantId from the body or
  // the query.
  const chatsOf = (request: IncomingMessage) =>
    vexly.of(memberOf(request), shopFor(request, request.headers['x-wrenfield-shop']))

  /** Without a name, the member's first shop. */
  function shopFor(request: IncomingMessage, tenantId: unknown) {
    const memberId = memberOf(request)
    // Only null or undefined falls back to the first shop. An id that was sent but cannot be
    // opened ends in the 400 below, not in another shop's data.
    const shop = shops.open(memberId, String(tenantId ?? shops.shopsOf(memberId)[0]?.id))
    if (!shop) throw new HttpError(400, 'unknown_shop', '이 기기로 볼 수 없는 쇼핑몰이에요.')
    return shop
  }

  return {
    routes: {
      async 'POST /app/v1/login/desktop'(request: IncomingMessage, response: ServerResponse) {
        const { cookie } = await readJson(request)
        // The app sends its cookie text in the body, so it is wrapped like a request's headers for
        // sessions.of. Without a valid session, memberId is undefined and sendLogin answers 401.
        const memberId = sessions.of({ headers: { cookie: String(cookie) } })?.memberId
        // Has to come before sendLogin, which would give this member a token.
        if (memberId === NEEDS_PASSWORD) throw new HttpError(409, 'password_needed', '비밀번호로 로그인해 주세요.')
        sendLogin(response, memberId)
      },
      async 'POST /app/v1/login'(request: IncomingMessage, response: ServerResponse) {
        const { email, password } = await readJson(request)
        const memberId = memberIdOf(email, password)
        // Answered here because sendLogin's 401 would speak of a lost login, not of a wrong
        // password.
        if (!memberId) throw new HttpError(401, 'wrong_login', '이메일 또는 비밀번호가 올바르지 않아요')
        sendLogin(response, memberId)
      },
      async 'POST /app/v1/shop'(request: IncomingMessage, response: ServerResponse) {
        // Nothing is stored: the route confirms that the member may open the shop and returns the
        // id it settled on.
        const { shop } = shopFor(request, (await readJson(request)).tenantId)
        sendJson(response, 200, { ok: true, shopId: shop.id })
      },
      'GET /app/v1/skills'(request: IncomingMessage, response: ServerResponse, url: URL) {
        sendJson(response, 200, { skills: skillsOf(shopFor(request, url.searchParams.get('tenantId'))) })
      },
      /** The sample ignores the conversation's content; it only checks whose it is. */
      async 'POST /app/v1/skills/review'(request: IncomingMessage, response: ServerResponse) {
        // Called only for the errors it throws; the shop itself is not used.
        shopFor(request, (await readJson(request, LONGEST_CONVERSATION)).tenantId)
        sendJson(response, 202, { ok: true })
      },
      'GET /app/v1/conversations'(request: IncomingMessage, response: ServerResponse) {
        // Takes the messages out, so the list carries only the other fields; the next route sends
        // the messages of one conversation.
        sendJson(response, 200, { conversations: chatsOf(request).map(({ messages: _, ...head }) => head) })
      },
      'GET /app/v1/conversations/:id/messages'(request: IncomingMessage, response: ServerResponse, url: URL) {
        // Looks only among the chats of this member and shop, so an id from elsewhere gives a 404.
        const chat = chatsOf(request).find(({ id }) => url.pathname.includes(id))
        if (!chat) throw new HttpError(404, 'not_found', '벡슬리 대화를 찾지 못했어요.')
        sendJson(response, 200, { messages: chat.messages })
      },
      async 'POST /app/v1/conversations/import'(request: IncomingMessage, response: ServerResponse) {
        const { title, messages } = await readJson(request, LONGEST_CONVERSATION)
        if (!Array.isArray(messages)) throw new HttpError(400, 'no_messages', '넘길 대화가 없어요.')
        const chat = vexly.create(String(title ?? ''), messages)
        // Relies on vexly.of returning the list it keeps, since unshift changes that array; the
        // newest import comes first.
        chatsOf(request).unshift(chat)
        sendJson(response, 200, { id: chat.id })
      },
      async 'POST /app/v1/knowledge/context'(request: IncomingMessage, response: ServerResponse) {
        const { query, tenantId } = await readJson(request)
        const shop = shopFor(request, tenantId)
        // Every matching note is used, in the order of NOTES: a query with both 쿠폰 and 매출 gives
        // two lines, coupons first. No match gives an empty text. The patterns have no g flag, so
        // test carries no position over to the next request.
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
