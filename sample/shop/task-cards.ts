/*
 * Suggests work for the desktop app's empty chat and collects the events that the app posts about
 * it. The fixed card list is combined with the shop's open signals on each request, so a card's
 * reason follows the shop's current state. Both routes go through sessionOf before they touch a
 * shop or a body. Events and the stall switch live in memory for as long as the server runs, and
 * the server hands both to its caller.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { TaskCard } from '../../src/shared/task-cards.js'
import { HttpError, readJson, requireDesktopApp, sendJson } from '../shared/http.js'
import type { ShopData, Shops } from './data/shops.js'
import type { Sessions } from './session.js'

const KEPT_EVENTS = 1_000

/** Its prompt is a request for which the sample model has a scenario. */
interface SampleCard extends Pick<TaskCard, 'id' | 'category' | 'emoji' | 'title' | 'detail' | 'promptTemplate'> {
  /** What it changes in the shop. */
  changes?: string
  /** The link of the inbox signal that makes it timely. */
  signalAt?: string
}

/**
 * The order counts: cardsFor derives requestCount from the position, so moving or adding a card
 * changes the numbers. A prompt with {쇼핑몰} gets a slot for the shop's name, and signalAt is
 * matched as the start of a link.
 */
const CARDS: SampleCard[] = [
  {
    id: 'sales-trend',
    category: '성과 분석',
    emoji: '📈',
    title: '요즘 매출 흐름을 그려 드릴게요.',
    detail: '날마다 얼마나 팔렸는지 그래프와 표로 봐요.',
    promptTemplate: '{쇼핑몰} 최근 7일 매출 어때?',
  },
  {
    id: 'ad-checkup',
    category: '성과 분석',
    emoji: '🩺',
    title: '광고가 제값을 하는지 살펴 드릴게요.',
    detail: '광고 세트마다 쓴 돈과 번 돈을 표로 비교해요.',
    promptTemplate: '{쇼핑몰} 광고 성과 좀 알려줘',
    signalAt: '/dashboard/meta/',
  },
  {
    id: 'open-inquiries',
    category: 'CRM·메시지',
    emoji: '💬',
    title: '밀린 문의를 모아 드릴게요.',
    detail: '누가 무엇을 물었고 답장을 받았는지 한눈에 봐요.',
    promptTemplate: '{쇼핑몰}에 들어온 문의 보여줘',
    signalAt: '/crm/messages/',
  },
  {
    id: 'new-coupon',
    category: 'CRM·메시지',
    emoji: '🎟️',
    title: '할인 쿠폰을 만들어 드릴게요.',
    detail: '조건을 먼저 보여 드리고, 좋다고 하시면 만들어요.',
    promptTemplate: '{쇼핑몰}에서 쓸 10% 할인 쿠폰 만들어줘',
    changes: '쿠폰 생성',
    signalAt: '/crm/coupons',
  },
  {
    id: 'message-creatives',
    category: 'CRM·메시지',
    emoji: '🖼️',
    title: '상품 사진으로 메시지 소재를 만들어 드릴게요.',
    detail: '문구를 얹은 그림 두 장을 만들어 소재함에 넣어요.',
    promptTemplate: '수분 크림 사진으로 메시지 소재 만들어줘',
    changes: '소재함 등록',
  },
  {
    id: 'find-on-screen',
    category: '화면 도움',
    emoji: '👆',
    title: '어디를 눌러야 하는지 짚어 드릴게요.',
    detail: '왼쪽에 열린 렌필드를 읽고 그 자리를 표시해요.',
    promptTemplate: '이 화면에서 쿠폰은 어디서 만들어?',
  },
  {
    id: 'fill-campaign-form',
    category: '화면 도움',
    emoji: '📝',
    title: '캠페인 폼을 대신 채워 드릴게요.',
    detail: '캠페인 만들기 화면을 열고 부탁해 주세요. 등록은 직접 해요.',
    promptTemplate: '이 캠페인 폼 채워줘',
  },
  {
    id: 'orders-in-admin',
    category: '스토어·상품',
    emoji: '📦',
    title: '오늘 들어온 주문을 확인해 드릴게요.',
    detail: '업무 브라우저로 카페24에 들어가 주문 목록을 읽어요.',
    promptTemplate: '카페24 관리자에서 오늘 주문 확인해줘',
  },
  {
    id: 'pause-campaign',
    category: 'CRM·메시지',
    emoji: '⏸️',
    title: '예약해 둔 캠페인을 멈춰 드릴게요.',
    detail: '끝나면 다른 에이전트에게 검토를 맡겨 볼 수 있어요.',
    promptTemplate: '캠페인 멈춰줘',
    changes: '캠페인 중지',
  },
]

function cardsFor({ signals }: ShopData): TaskCard[] {
  const open = signals.list().filter(({ status }) => status === 'open')
  // Changes and signalAt are taken out of the card and sent only in derived form, as approval and
  // reason. With nine cards, requestCount runs from 9 * 7 - 4 = 59 for the first down to 3 for the
  // last. The reason is the summary of the first open signal whose link starts with signalAt, so
  // '/crm/messages/12' would fit open-inquiries. A card without signalAt, or without such a
  // signal, gets null.
  return CARDS.map(({ changes, signalAt, ...card }, index) => ({
    ...card,
    slots: card.promptTemplate.includes('{쇼핑몰}') ? ['쇼핑몰'] : [],
    approval: changes ? `필요(${changes})` : '조회만',
    signal: null,
    advertiserCount: null,
    requestCount: (CARDS.length - index) * 7 - 4,
    reason: open.find(({ linkUrl }) => signalAt && linkUrl.startsWith(signalAt))?.summary ?? null,
  }))
}

/** The work that the shop suggests on the desktop app's empty chat, and what the app reports of its use. */
export function createTaskCards({ shops, sessions, now }: { shops: Shops; sessions: Sessions; now: () => number }) {
  // The caller holds this same array, so it must be changed in place and never replaced.
  const events: Record<string, unknown>[] = []
  let isStalled = false

  function sessionOf(request: IncomingMessage) {
    requireDesktopApp(request)
    const session = sessions.of(request)
    if (!session) throw new HttpError(401, 'signed_out', '로그인이 필요해요.')
    return session
  }

  return {
    events,
    /** Leaves requests for cards unanswered until it is called with false. */
    stall(value: boolean) {
      // Affects later requests only; those already left waiting get no answer when it is turned
      // off.
      isStalled = value
    },
    routes: {
      'GET /api/desktop/task-cards'(request: IncomingMessage, response: ServerResponse, url: URL) {
        // Returns without writing, so the request stays open. It comes before the login check, so
        // a signed-out request waits as well.
        if (isStalled) return
        const { memberId, shopId } = sessionOf(request)
        // The query may name a shop other than the one in the cookie; open decides whether the
        // member may see it, and the cookie stays as it is.
        const shop = shops.open(memberId, url.searchParams.get('shop') ?? shopId)
        if (!shop) throw new HttpError(403, 'no_right', '이 쇼핑몰을 볼 권한이 없어요.')
        sendJson(response, 200, { version: 'sample.1', generatedAt: new Date(now()), cards: cardsFor(shop) })
      },
      async 'POST /api/desktop/task-card-events'(request: IncomingMessage, response: ServerResponse) {
        // Called for its errors only; the stored events do not get the member added.
        sessionOf(request)
        const posted = (await readJson(request)).events
        if (!Array.isArray(posted)) throw new HttpError(400, 'no_events', '보낸 내용을 읽지 못했어요.')
        events.push(...posted)
        // Drops the oldest events beyond the limit: 990 kept plus 20 new makes 1,010, so 10 go.
        // Below the limit the count is negative, which splice treats as zero.
        events.splice(0, events.length - KEPT_EVENTS)
        sendJson(response, 200, { ok: true })
      },
    },
  }
}
