/*
 * Plays whole conversations against the scripted model with a frozen clock, and checks both the
 * wording of its answers and what has changed in the shop. A small harness keeps the history,
 * picks the scenario for a request, and feeds the results of its tool calls back until a response
 * makes no call. Large tables cover questions that must change nothing, and proposals that a later
 * message confirms, corrects or drops. The tests near the end mostly go round the harness: they
 * hand single functions a turn made by hand, or parse a raw request body first.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createShops } from '../shop/data/shops.js'
import { answerMcp } from '../shop/tools/answer-mcp.js'
import { SCOPES } from '../shop/tools/tool.js'
import { chatFormat } from './chat-format.js'
import { understand } from './language/understand.js'
import { advise } from './scenarios/advice.js'
import { answerRequest } from './scenarios/request-scenarios.js'
import { type Exchange, stepsOfAnswer, type ToolUse, type Turn } from './scenarios/scenario.js'
import { SCENARIOS } from './scenarios/scenarios.js'
import { failed } from './scenarios/shop-answers.js'
import { lookAt } from './scenarios/topics.js'

/**
 * A Wednesday, in Korean time. Every relative date below depends on it: "this week" ends on
 * Sunday, 21 June, and Tuesday of next week is 23 June.
 */
const NOW = Date.parse('2026-06-17T15:00:00+09:00')
/**
 * Stands in for a tool's result when a call names another shop than the conversation's.
 */
const OTHER_SHOP =
  "이 대화는 '새봄결'(tenantId saebomgyeol)에 고정돼 있어요. 다른 몰 작업은 이 대화에서 실행하지 마세요."

// Only `Date` is faked. Real timers go on running, so nothing awaited in a test can hang on a
// stopped clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: NOW }))
afterEach(() => void vi.useRealTimers())

/** A conversation about 새봄결 with the scripted model, which calls the shop's real tools. */
function startConversation(shops = createShops(() => NOW)) {
  // Shared by `ask` and `breakIn`, and empty for each new conversation, even if two conversations
  // share their shops.
  const history: Exchange[] = []
  const dependencies = { shops, now: () => NOW, waitForExternalServer: async () => {}, origin: () => 'http://shop' }

  // Sends one tool use through the shop's MCP handler and returns the first text of the reply. A
  // use without a tool gives an empty result, which still takes its place in `results`.
  async function run(use: ToolUse): Promise<string> {
    if (!('tool' in use)) return ''
    if (use.input.targetShopName && use.input.targetShopName !== '새봄결') return OTHER_SHOP
    // All scopes are granted, so no scenario fails here for lack of a permission.
    const access = { memberId: 'm1', shopId: 'saebomgyeol', scopes: [...SCOPES] }
    const params = { name: use.tool, arguments: use.input }
    const reply = await answerMcp(access as never, { method: 'tools/call', params }, dependencies)
    return (reply as { content: { text: string }[] }).content[0]!.text
  }

  return {
    shop: shops.open('m1', 'saebomgyeol')!,
    /** The user breaks in before the answer, or when this much is done. */
    breakIn: (request: string, answer = '') => void history.push({ request, answer }),
    // Plays one request to its end. The note goes into `prompt` only, so the scenario is chosen by
    // what the user typed, not by the app's context.
    async ask(request: string, note = '') {
      // The first match wins, so the order of `SCENARIOS` decides where several patterns fit. A
      // request that fits none makes the test throw below.
      const scenario = SCENARIOS.find(({ when }) => when.test(request))!
      // The history is copied and doesn't hold this request yet; the model sees only the exchanges
      // before it.
      const turn: Turn = { request, prompt: note + request, results: [], tools: [], history: [...history] }
      let answer = ''
      for (let response = 0, isOver = false; !isOver; response++) {
        // Each response counts as the last until one of its steps calls something.
        isOver = true
        // Worked out anew for each response, because steps given as a function may depend on the
        // results that have come in since.
        const steps = typeof scenario.steps === 'function' ? scenario.steps(turn) : scenario.steps
        for (const step of stepsOfAnswer(steps, response)) {
          if ('say' in step) answer += typeof step.say === 'string' ? step.say : step.say(turn)
          if (!('call' in step)) continue
          isOver = false
          // The calls run one after another, so `results` keeps the order in which they were made,
          // and a later step can read them.
          for (const use of step.call as ToolUse[]) turn.results.push(await run(use))
        }
      }
      // Added only when the answer is complete, so that the next request finds the whole of it,
      // from all responses.
      history.push({ request, answer })
      return answer
    },
  }
}

/**
 * One set of shops for the whole table below. That works only because its rows may not change
 * anything; tests that do change something take the default, a fresh set.
 */
const unchanged = createShops(() => NOW)

/** What a shop owner can see of a change. */
const stateOf = ({ shop }: ReturnType<typeof startConversation>) => ({
  coupons: shop.coupons.list().length,
  scheduled: shop.campaigns.list().flatMap(({ status, name }) => (status === 'scheduled' ? [name] : [])),
  answered: shop.messages.list().filter(({ status }) => status === 'answered').length,
})

// Each row is a request and a pattern for its answer. `^` pins what comes first, `(?!.*…)` rules a
// word out, and the `s` flag lets a pattern run across lines. Dates follow from `NOW`: "until the
// 5th" means 5 July, since 5 June has passed, and 30 June or August of this year still lie ahead,
// so there are no sales to show.
it.each([
  // Questions in her own words, with slips of the pen.
  ['이번달 메출 얼마임?', /^이번 달 매출 현황이에요. 모두 [\d,]+원/],
  ['이번 주 매출이 지난주보다 왜 떨어졌어요?', /이번 주 매출은 그 전보다 .*\n\n\| 항목 \| 이번 주 \| 그 전 \| 변화 \|/],
  ['지난달 대비 매출 변화 알려줘', /^이번 달 매출은 그 전보다/],
  ['6월 1일부터 10일까지 매출 뽑아줘', /^6월 1일부터 6월 10일까지 매출 현황/],
  ['이번달 1일부터 지금까지 매출', /^6월 1일부터 오늘까지 매출 현황/],
  ['어제 누가 제일 많이 샀음?', /^어제 많이 산 고객 현황/],
  ['10% 쿠폰 5일까지', /기간: 2026-06-17부터 2026-07-05까지/],
  ['6/1~6/10 광고 성과', /^6월 1일부터 6월 10일까지 광고 성과 현황/],
  ['지난주 금요일부터 어제까지 주문 몇 건이야?', /^지난주 금요일부터 어제까지 주문 현황/],
  ['6월 첫째 주 말고 둘째 주 매출 보여줘', /^6월 8일부터 한 주 매출 현황/],
  ['쿠퐁 몇개나 썻어?', /쿠폰 사용 현황/],
  ['이번주 쿠폰 몇개나갔어?', /^이번 주 쿠폰 사용 현황/],
  ['쿠폰 언제끝나', /마지막 날/],
  ['쿠폰 뭐있어', /마지막 날/],
  ['쿠폰 지금 뭐뭐 있어', /마지막 날/],
  ['답장안한거있음?', /^답장을 기다리는 문의 현황/],
  ['어제 뭐팔렸어', /^어제 상품 판매 현황/],
  ['어제주문 누구누구야', /^어제 마지막 주문 10건.*\| 고객 \|/s],
  ['손님들은 어디서 많이 들어와? 그리고 재고 얼마야?', /들어온 경로별 매출.*나머지는 따로 물어봐 주세요/s],
  ['이번주 리포트 엑셀로 뽑아줄 수 있어?', /\*\*리포트\*\*.*CSV/],
  ['지금 돌아가는 캠페인 뭐 있어요?', /^예약된 캠페인 현황/],
  ['고객들이 제일 많이 사는 거 뭐임', /상품 판매 현황/],
  ['제일 안 팔리는 상품이 뭐야?', /덜 팔린 상품 현황/],
  [
    '어성초 앰플이랑 쑥 진정 토너 비교해서 보여줘',
    /^(?!.*병풀).*어성초 수분 앰플.*쑥 진정 토너|^(?!.*병풀).*쑥 진정 토너.*어성초 수분 앰플/s,
  ],
  ['아직 답 안 한 고객 질문 몇 개야?', /^답장을 기다리는 문의 현황이에요. 모두 \d건/],
  ['답장을 기다리는 문의 보여줘', /^답장을 기다리는 문의 현황/],
  ['이탈 위험 고객 세그먼트 만들어 줘', /'뜸해진 고객' 고객군이 이미 있어서.* 새로 저장한 것은 없어요/],
  ['다음 주에 뭘 하면 좋을까?', /상품을 앞세워 보세요/],
  ['캠페인 멈추지 말고 목록만 보여줘', /캠페인 현황/],
  ['쿠폰은 어디서 만들어?', /이 화면들을 살펴보세요/],
  ['whats selling best rn', /product sales for the last 7 days/],
  ['stop the newest campaign', /^I can't do that. Nothing has changed/],
  ['네이버 광고 성과는?', /연결되어 있지 않아요/],
  // Words that turn the order, or ask for an opinion.
  ['roas 제일 낮은 광고 뭐임', /\| 0\.\d+ \|\n.*\| 1\.\d+ \|/],
  ['광고비 제일 많이 쓴 광고 뭐야', /---: \|\n\| [^|]+ \| 262,643원/],
  ['매출 낮은 상품 3개', /덜 팔린 상품 현황/],
  ['상품 별로 매출 보여줘', /^최근 7일 상품 판매 현황/],
  ['반응 제일 안좋은 캠페인', /^다 알아듣지 못해서/],
  ['객단가 높은 상품', /^다 알아듣지 못해서/],
  ['적게 산 고객 알려줘', /^'적게'까지는 알 수 없어요/],
  ['답장한 문의 보여줘', /^(?!.*답장 대기)답장한 문의 현황/s],
  ['쿠폰 하나 만들지 말고 그냥 어떤게 좋을지만 말해줘', /^'어떤게 좋을지'까지는 알 수 없어요/],
  // A month of a year is one period.
  ['올해 3월 매출', /^3월 매출 현황/],
  ['6월 매출', /^6월 매출 현황/],
  ['올해 지난달 매출', /^지난달 매출 현황/],
  ['올해 8월 매출', /^2025-\d\d-\d\d부터 오늘까지 볼 수 있어요/],
  // Words that are written together with a period.
  ['오늘주문몇개야', /^오늘 주문 현황/],
  ['어제는얼마벌었어', /^어제 매출 현황/],
  ['어제꺼보여줘', /^어제 매출은/],
  ['어제환불얼마야', /'환불얼마'까지는 알 수 없어요/],
  // Known words that the answer would leave out.
  ['오늘 빼고 이번주 매출 얼마야', /^'오늘 빼고'까지는 알 수 없어요/],
  ['하루 평균 매출 얼마야', /^'하루 평균'까지는 알 수 없어요/],
  ['오늘 새로 온 손님 누구야', /^'새로 온'까지는 알 수 없어요/],
  ['안 산 손님 누구야', /^다 알아듣지 못해서/],
  ['토너 요일별 매출 보여줘', /^'요일'까지는 알 수 없어요/],
  ['이번주 할인 얼마 했어', /^'할인'까지는 알 수 없어요/],
  ['토너 얼마야', /^'상품 가격'까지는 알 수 없어요/],
  ['오늘 문의 몇 건 왔어', /^날짜로는 나눠 볼 수 없어서 전부 보여 드려요/],
  ['매출 다시 보여줘', /^최근 7일 매출 현황/],
  // What is asked for comes first.
  ['객단가 얼마야', /^어제까지 7일 평균 주문 금액은/],
  ['오늘 주문 왜 줄었어', /^오늘 주문은 그 전보다 \d+건 줄었어요/],
  ['광고 효과 없는거 뭐야', /\| 0\.\d+ \|\n.*\| 1\.\d+ \|/],
  ['한 달 동안 팔린 상품 보여줘', /^최근 30일 상품 판매 현황/],
  ['이게뭐에요?', /정해진 일만 할 줄 아는 샘플 모델/],
  ['리뷰안좋은거 보여줘', /^'리뷰'까지는 알 수 없어요/],
  ['컵 이미지 만들어줘', /^그 상품의 사진이 없어요/],
  // What it can't do, though it knows the topic.
  ['그 쿠폰을 캠페인에 연결해줘', /까지는 못 해요. 바뀐 것은 없어요/],
  ['광고비 너무 많이 나가는 거 꺼줘', /^광고를 켜고 끄는 일까지는 못 해요/],
  ['상품 가격 올려줘', /못 해요. 바뀐 것은 없어요/],
  ['상품 재고 얼마나 남았어?', /'재고'.*까지는 알 수 없어요/],
  ['재고 10개 밑으로 떨어진 상품 있나요?', /'재고'.*까지는 알 수 없어요/],
  ['6월 30일 매출 알려줘', /'30일'까지는 알 수 없어요/],
  ['refund the last customer', /^I can't do that. Nothing has changed/],
  ['무료배송 쿠폰 만들어줘', /'무료배송'까지는 정할 수 없어요/],
  ['이 파일들 봐줘', /파일을 받았지만 내용은 읽지 못해요/],
  // One day has no sum.
  ['어제 매출 어땠어?', /^(?!.*합계)어제 매출 현황/s],
  ['상품 사진 올려줘', /첨부하고 다시 부탁해 주세요/],
  // Doubt, refusals and several wishes.
  ['캠페인 멈춰도 돼?', /어느 캠페인을 멈출까요\?.*아직 바뀐 것은 없어요/],
  ['방금 예약한 캠페인 취소해줘', /어느 캠페인을 멈출까요\?/],
  ['주말 감사 캠페인 멈춰줘', /그런 이름으로 예약된 캠페인은 없어요/],
  ['캠페인 멈추지 마', /그대로 둘게요/],
  ['쿠폰 만들어줘 아니다 하지마', /그대로 둘게요/],
  [
    '이번주 매출 보여주고 캠페인 멈춰줘',
    /이번 주 매출 현황.*캠페인을 멈추는 일은 따로 부탁해 주세요. 아직 바뀐 것은 없어요/s,
  ],
  ['캠페인 멈춰줘서 고마워', /기뻐요/],
  ['쿠폰 10% 말고 5%로 만들어줘', /^5% 할인 쿠폰을 만들까요/],
  ['조건 없이 3천원 쿠폰 만들어줘', /^3,000원 할인 쿠폰을 만들까요/],
  ['10% 쿠폰 만료 없이 만들어줘', /'만료'까지는 정할 수 없어요/],
  ['담솔리빙 캠페인 멈춰줘', /이 대화에서는 새봄결만 볼 수 있어요/],
])('answers without changing anything: %s', async (request, answer) => {
  // The shops are shared but the history isn't, so no row can be understood as following another.
  const conversation = startConversation(unchanged)
  const before = stateOf(conversation)
  expect(await conversation.ask(request)).toMatch(answer)
  // Compares the number of coupons, the names of the scheduled campaigns and the number of
  // answered messages; other changes would go unnoticed.
  expect(stateOf(conversation)).toEqual(before)
})

it('ranks no list of which it has the first rows only', () => {
  const [clause] = understand('한 달 동안 주문 많은 고객').clauses
  const { say } = lookAt('customers', clause!, { english: false, unknown: () => 'declined' })
  // One row of one customer is the whole list and may be ranked. One row of 900 isn't: the
  // customer with the most orders may be among those not shown, so the answer has to be the
  // `unknown` text.
  const preview = [{ name: '김하나', orders: 1, total: 90_000 }]
  expect(say([{ customers: { count: 1, preview } }], {} as Turn)).toContain('김하나')
  expect(say([{ customers: { count: 900, preview } }], {} as Turn)).toBe('declined')
})

it('stores the customers that fit all conditions as a group', async () => {
  const { ask, shop } = startConversation()
  const answer = await ask('고객 문의 읽어 보고 자주 사는 고객으로 고객군 만들어줘')
  // Relies on a new group being added at the end of the list.
  const { name, size, description } = shop.campaigns.segments().at(-1)!
  expect(answer).toBe(`'${name}' 고객군을 만들었어요. 지금 ${size}명이에요(${description}).`)
  // The request names no numbers, so these limits come from the scenario. Changing them there
  // means changing this text.
  expect(description).toBe('주문 수 3 이상 또는 쓴 금액 150,000 이상, 마지막 주문 뒤 날수 60 이하')
})

it('makes the coupon that was agreed on, and no other', async () => {
  const { ask, shop } = startConversation()
  // This only proposes a coupon. The next three messages each change one term of the proposal and
  // must keep the others.
  await ask('10% 쿠폰 만들어줘')
  await ask('아니 15%로')
  await ask('최소주문 5만원으로 바꿔줘')
  await ask('이번 달 말까지만')
  // New coupons get ids from 5001 on, so an empty list in this range shows that nothing has been
  // made before the user agreed.
  expect(shop.coupons.list().filter(({ id }) => id < 10_000 && id > 5_000)).toEqual([])
  expect(await ask('네 좋아요, 만들어 주세요')).toContain('쿠폰을 만들었어요')
  // Each term comes from another message: 15% from the second, the minimum order from the third,
  // the last day from the fourth. No first day was named, so it is today.
  const terms = { kind: 'percent', value: 15, minimumOrder: 50_000, startsOn: '2026-06-17', endsOn: '2026-06-30' }
  expect(shop.coupons.list().find(({ id }) => id === 5001)).toMatchObject(terms)
  // Once made, a coupon isn't taken back. A refusal has to say so instead of claiming that nothing
  // was made.
  expect(await ask('아니, 만들지마!!')).toContain('쿠폰은 그대로 있어요')
  // A correction after the fact leads to a second proposal, while the first coupon stays.
  expect(await ask('아 잠깐 20프로로 해줘')).toMatch(/쿠폰은 그대로 있어요.*20% 할인 쿠폰을 만들까요/s)
  await ask('오늘 매출')
  // The question about sales in between doesn't make it forget which coupon "that one" is.
  expect(await ask('방금 그거 취소해줘')).toContain('쿠폰은 그대로 있어요')

  await ask('크리스마스 쿠폰 20프로로 만들자')
  expect(await ask('아니 됐어')).toBe('네, 쿠폰을 만들지 않았어요.')
  // A proposal that was turned down can still be corrected, which proposes it again. Confirming it
  // isn't possible, as the last lines of this part show.
  expect(await ask('아 잠깐 15프로로 해줘')).toMatch(/^15% 할인 쿠폰을 만들까요/)
  await ask('아니 됐어')
  expect(await ask('쿠폰 확정')).toContain('확정할 쿠폰이 없어요')

  await ask('5% 쿠폰')
  // Agreement together with another order carries out the order and asks about the coupon again,
  // rather than making it on an unclear yes.
  expect(await ask('응 그리고 캠페인도 멈춰')).toMatch(/멈췄어요.*5% 할인 쿠폰을 만들까요/s)
})

// A row may hold several messages, which are sent in turn. After the last one, a confirmation must
// find nothing to confirm.
it.each([
  ['그거 취소할게요 만들지 마'],
  ['ㄴㄴ'],
  ['이번 주 매출 어때?', '아까 그 쿠폰은 만들지 마'],
  ['쿠폰 말고 매출 보여줘'],
])('forgets a proposed coupon after: %s', async (...requests) => {
  const { ask, shop } = startConversation()
  const before = shop.coupons.list().length
  // Both ends count: seven days from tomorrow, the 18th, end on the 24th, and three days end on
  // the 20th.
  expect(await ask('2000원 쿠폰 하나 부탁드려요, 내일부터 일주일간')).toContain('2026-06-18부터 2026-06-24까지')
  expect(await ask('기간은 3일로')).toContain('2026-06-18부터 2026-06-20까지')
  // A gift can't be part of a coupon, so the whole correction is turned down. The five days in the
  // same message aren't taken either, or the end would be the 22nd.
  expect(await ask('사은품도 주고 5일로')).toMatch(/정할 수 없어요.*2026-06-18부터 2026-06-20까지/s)
  for (const request of requests) await ask(request)
  expect(await ask('쿠폰 확정')).toContain('확정할 쿠폰이 없어요')
  expect(shop.coupons.list()).toHaveLength(before)
})

// Every row starts from a proposal of 5,000 won and gives the answers that follow, with the terms
// that the coupon must have in the end. Small words matter: "from 30,000" sets the minimum order
// and keeps the value, while "to 30,000" changes the value, and the minimum order is then 30,000
// too.
it.each([
  [['쿠폰확정'], { value: 5_000, endsOn: '2026-06-30' }],
  [['네네만들어주세요'], { value: 5_000 }],
  [['네 근데 15%로요', '응'], { kind: 'percent', value: 15 }],
  [['아 잠깐 15프로로 해줘', '응'], { kind: 'percent', value: 15 }],
  [['기간은 이번주까지만', '응'], { endsOn: '2026-06-21' }],
  [['담주 화욜까지만요', '응'], { endsOn: '2026-06-23' }],
  [['다음달까지', '응'], { endsOn: '2026-07-31' }],
  [['8월말까지', '응'], { value: 5_000, endsOn: '2026-08-31' }],
  [['3만원부터', '응'], { value: 5_000, minimumOrder: 30_000 }],
  [['3만원으로', '응'], { value: 30_000, minimumOrder: 30_000 }],
  // What isn't understood, or names no topic, leaves the question open.
  [['어제는?', '쿠폰만', '빨리 만들어줘'], { value: 5_000 }],
  [['이십프로로', '이십프로', '아니다 7천원으로하자', '네 만들어주세요'], { value: 7_000 }],
])('takes an answer as it is typed: %j', async (answers, terms) => {
  const { ask, shop } = startConversation()
  await ask('5천원짜리 쿠폰만들어줘')
  for (const answer of answers) await ask(answer)
  // Only the terms named in the row are compared. If no coupon was made, `find` gives undefined
  // and the match fails as well.
  expect(shop.coupons.list().find(({ id }) => id === 5001)).toMatchObject(terms)
})

it('names the shop of an answer while another one is on screen', async () => {
  const { ask } = startConversation()
  // The line of context that the app adds when the shop on screen isn't the conversation's.
  // Answers about the shop then open with its name, but a greeting doesn't.
  const note = '[이 대화의 쇼핑몰: "새봄결". 화면에 열린 쇼핑몰: "담솔리빙".]\n'
  expect(await ask('10% 쿠폰 만들어줘', note)).toMatch(/^'새봄결' 일이에요/)
  expect(await ask('쿠폰 확정', note)).toMatch(/^'새봄결' 일이에요.*쿠폰을 만들었어요/s)
  expect(await ask('안녕', note)).toMatch(/^안녕하세요/)
})

/**
 * Schedules a campaign for three days after `NOW`, so that there is one to stop.
 */
function plan({ shop }: ReturnType<typeof startConversation>, name: string) {
  const sendAt = '2026-06-20T11:00:00+09:00'
  shop.campaigns.create({ name, channel: 'sms', segmentId: 'all', message: '고마워요.', couponId: null, sendAt })
}

it('stops the campaign that was named, or all but that one', async () => {
  const conversation = startConversation()
  // Taken before the new campaign is planned, so it lists just the shop's own; stopping the new
  // one must lead back to exactly this list.
  const others = stateOf(conversation).scheduled
  plan(conversation, '주말 감사 캠페인')
  expect(await conversation.ask('주말 감사 캠페인 멈춰줘')).toContain('다른 캠페인은 그대로예요')
  expect(stateOf(conversation).scheduled).toEqual(others)

  plan(conversation, '여름 인사')
  expect(await conversation.ask('여름 인사 캠페인 빼고 다 멈춰줘')).toContain('멈췄어요')
  // "All but that one" reaches the shop's own scheduled campaigns too, not just those planned
  // here.
  expect(stateOf(conversation).scheduled).toEqual(['여름 인사'])
})

it.each([
  // A word that begins like "all" or "a thing" is still a name.
  ['거울 캠페인 멈춰줘', []],
  ['해피 캠페인 멈춰줘', []],
  ['다음 주 캠페인 멈춰줘', []],
  ['여름 인사 캠페인은 멈추지 말고 주말 감사 캠페인 멈춰줘', ['주말 감사']],
  ['주말 감사 캠페인만 멈추고 나머지는 두세요', ['주말 감사']],
  ['주말 감사 캠페인 일단 중지, 나머지 건드리지 마세요', ['주말 감사']],
  ['캠페인 다멈춰', ['주말 감사', '여름 인사']],
  ['우리 예약된 캠페인들 전부 다 멈춰주세요', ['주말 감사', '여름 인사']],
])('stops what was named and nothing else: %s', async (request, stopped) => {
  const conversation = startConversation()
  for (const name of ['주말 감사', '여름 인사']) plan(conversation, name)
  await conversation.ask(request)
  const { scheduled } = stateOf(conversation)
  // Looks only at the two campaigns planned here. "Stop them all" may stop others as well, which
  // this doesn't check.
  expect(['주말 감사', '여름 인사'].filter((name) => !scheduled.includes(name))).toEqual(stopped)
})

// The number is the place of the campaign to be stopped, counted from zero, so "the second one" is
// 1. With null, none may be stopped.
it.each([
  ['두 번째 거', 1],
  ['다시 켜줘', null],
  ['아무것도 멈추지 마', null],
  ['이름 바꿔줘', null],
])('takes the answer to which campaign: %s', async (answer, stopped) => {
  const conversation = startConversation()
  plan(conversation, '주말 감사 캠페인')
  const question = await conversation.ask('캠페인 하나만 멈출래')
  // The question quotes the names it offers, and their order gives "the second one" its meaning.
  const offered = [...question.matchAll(/'([^']+)'/g)].map(([, name]) => name)
  expect(offered).toHaveLength(2)
  await conversation.ask(answer)
  // No place equals null, so in those rows the filter keeps both names. The schedule must also
  // have the order in which the names were offered.
  expect(stateOf(conversation).scheduled).toEqual(offered.filter((_, place) => place !== stopped))
})

// The second column is all that had come back when the user broke in. For the same correction it
// decides what is left to do: after nothing, or a mere list of campaigns, the named one is
// stopped; after a result with a single `campaign`, the stop counts as done and nothing more is
// stopped.
it.each([
  ['10% 할인 쿠폰 만들어줘', '', '아니, 15%로', /^15% 할인 쿠폰을 만들까요/, []],
  ['10% 할인 쿠폰 만들어줘', '', '네', /^(?!.*쿠폰을 만들었어요)/s, []],
  ['캠페인 멈춰줘', '', '아니, 주말 것만', /^'주말 감사' 캠페인을 멈췄어요/, ['주말 감사']],
  ['캠페인 멈춰줘', '{"success":true,"data":{"campaigns":[]}}', '아니, 주말 것만', /^'주말 감사'/, ['주말 감사']],
  ['캠페인 멈춰줘', '{"success":true,"data":{"campaign":{}}}', '아니, 주말 것만', /초안으로 남아 있으니/, []],
  ['이대로 영상 만들어 줘.', '영상을 만들고 있어요.', '잠깐, 취소', /^영상은 이미 주문해서/, []],
])('understands what she corrects at once: %s (%s) %s', async (request, done, correction, answer, stopped) => {
  const conversation = startConversation()
  for (const name of ['주말 감사', '여름 인사']) plan(conversation, name)
  const before = stateOf(conversation)
  conversation.breakIn(request, done)
  expect(await conversation.ask(correction)).toMatch(answer)
  const scheduled = before.scheduled.filter((name) => !stopped.some((one) => one === name))
  // The spread brings in the counts of coupons and answered messages too, so a bare "yes" can't
  // have made a coupon unnoticed.
  expect(stateOf(conversation)).toEqual({ ...before, scheduled })
})

it('sends a reply only after the user has seen it', async () => {
  const conversation = startConversation()
  const { ask, shop } = conversation
  const waiting = shop.messages.list().find(({ status }) => status === 'open')!
  // Words in quotes are taken as the reply's text. This request only shows them; the message stays
  // open until the user says to send.
  expect(await ask(`${waiting.customer}님한테 '네, 오늘 보내 드려요'라고 답장해줘`)).toContain('아직 보내지 않았어요')
  expect(shop.messages.get(waiting.id)!.status).toBe('open')
  expect(await ask('보내줘')).toContain('답장을 보냈어요')
  expect(shop.messages.get(waiting.id)!.messages.at(-1)).toMatchObject({ from: 'shop', text: '네, 오늘 보내 드려요' })

  // Picked after the first reply has gone out, so it is another message than `waiting`.
  const other = shop.messages.list().find(({ status }) => status === 'open')!
  expect(await ask(`${other.customer}님 문의 답장해줘 새걸로 보내드린다고`)).toContain('그대로 적어 주세요')
  // This reports what to say instead of giving the words, so the model asks for the exact text
  // rather than sending the report.
  expect(await ask(`${other.customer} 님께 새걸로 보내드린다고 답장해줘`)).toContain('그대로 적어 주세요')
  // Chosen because the request repeats a word of its subject; that mustn't turn reported speech
  // into a text either.
  const broken = shop.messages.list().find(({ subject }) => subject.includes('뚜껑'))!
  expect(await ask(`${broken.customer} 님께 새 뚜껑을 보내드린다고 답장해줘`)).toContain('그대로 적어 주세요')
  // No quotes here, but the words before `라고` are direct speech and can be sent as they stand.
  await ask(`${other.customer}님한테 내일 다시 알려 드릴게요 라고 답장해줘`)
  await ask('답장보내줘')
  expect(shop.messages.get(other.id)!.messages.at(-1)!.text).toBe('내일 다시 알려 드릴게요')
})

it('knows whom a reply is for from what was said before', async () => {
  const conversation = startConversation()
  const { ask, shop } = conversation
  const [one, other] = shop.messages.list().filter(({ status }) => status === 'open')
  await ask(`${one!.customer} 님 문의에 답장 써줘`)
  // The words that the model proposes for it.
  expect(await ask("'걱정되시죠. 성분표를 보내 드릴게요'라고 답장해줘")).toContain(
    '> 걱정되시죠. 성분표를 보내 드릴게요',
  )
  expect(await ask('답장 보내줘')).toContain(`${one!.customer} 님에게 답장을 보냈어요`)
  expect(shop.messages.get(one!.id)!.messages.at(-1)!.text).toBe('걱정되시죠. 성분표를 보내 드릴게요')

  const next = startConversation()
  expect(await next.ask("'내일 보내 드려요'라고 답장해줘")).toContain('어느 문의에 답할까요?')
  // The other way round: the text came first, and a customer's name alone completes the reply.
  expect(await next.ask(other!.customer)).toContain('> 내일 보내 드려요')

  // On that day one customer waits for two answers.
  const day = Date.parse('2026-07-23T15:00:00+09:00')
  const busy = startConversation(createShops(() => day))
  expect(await busy.ask('김민현 님 문의에 답장 써줘')).toContain('어느 문의에 답할까요?')
  // One word of the subject is enough to tell the two messages of this customer apart.
  await busy.ask('임신')
  await busy.ask("'네, 괜찮아요'라고 답장해줘")
  await busy.ask('답장 보내줘')
  const replied = busy.shop.messages.list().filter(({ lastText }) => lastText === '네, 괜찮아요')
  expect(replied).toMatchObject([{ customer: '김민현', subject: '임신 중에 써도 되나요?' }])

  await next.ask('문의 답장 써줘')
  // A new wish ends the open question about the reply, even though the shop can't tell the stock.
  expect(await next.ask('그건 됐고 재고 5개 미만인거')).toMatch(/^'재고'/)
})

it('goes on with the question before', async () => {
  const { ask } = startConversation()
  await ask('광고 성과 좀 알려줘')
  expect(await ask('지난달은?')).toContain('지난달 광고 성과')
  expect(await ask('아니 그거 말고 주문 보여줘')).toContain('주문 현황')
  expect(await ask('아까 뭐라고 했지?')).toContain('"아니 그거 말고 주문 보여줘"')
  await ask('이번 주 광고 어때')
  expect(await ask('어제 얼마팔았어')).toContain('어제 매출 현황')
  await ask('토너는')
  // Takes the product from the message just before and the topic from further back; only the month
  // is new.
  expect(await ask('5월엔?')).toMatch(/^5월 상품 판매 현황.*쑥 진정 토너/s)
  await ask('광고 어때')
  expect(await ask('어제보다 오늘이 나아?')).toMatch(/^오늘 광고를.*오늘은 아직 끝나지 않았어요/)
  await ask('오늘 매출 어제보다 어때')
  // "Why did it fall?" names neither topic nor period. Both come from the question before.
  expect(await ask('왜 떨어졌어?')).toMatch(/^오늘 매출은 그 전보다 [\d,]+원 줄었어요/)
})

// The first column is the answer to the model's question, as different agents word it. One that
// names no period but wishes for something else is sent back as a new message; an empty one falls
// back to seven days.
it.each([
  ['The user answered: "어느 기간?"="지난달". Read it carefully.', /지난달에 가장 많이/],
  ['The user answered: "어느 기간?"="아됐고 12월 매출이나 알려줘".', /새 메시지로/],
  ['{"answers":{"question_1":{"answers":["아됐고 매출"]}}}', /새 메시지로/],
  ['{"answers":{}}', /최근 7일에 가장 많이/],
])('recommends a product for the period that was chosen: %s', (chosen, answer) => {
  const results = [
    chosen,
    '{"success":true,"data":{"rows":[{"상품":"크림"}]}}',
    '{"success":true,"data":{"signals":[]}}',
  ]
  const turn: Turn = { request: '', prompt: '', results, tools: ['question'], history: [] }
  const last = advise(turn, false).at(-1)!
  // If the last step says nothing, this gives false, which `toMatch` rejects, so the test fails
  // instead of passing by chance.
  expect('say' in last && (typeof last.say === 'string' ? last.say : last.say(turn))).toMatch(answer)
})

it('takes a refused card for no missing login, and for no upload', () => {
  expect(failed('user rejected MCP tool call')).not.toContain('로그인')
  // Three steps have succeeded and the fourth was refused. The refusal has to decide the answer,
  // whatever went well before.
  const results = [
    ...Array(3).fill('{"status":"succeeded"}'),
    '실패: 사용자가 허용하지 않았어요. 다른 방법으로 하지 마세요.',
  ]
  const turn: Turn = { request: '상품 사진 올려줘 /cream.png', prompt: '', results, tools: [], history: [] }
  expect(answerRequest(turn).at(-1)).toEqual({ say: '허용하지 않으셔서 하지 않았어요.' })
})

it('knows what was done before the user broke in', () => {
  // The conversation stops after the tool's result, without a closing answer of the model. That
  // result is then the only sign that the coupon exists.
  const messages = [
    { role: 'user', content: '쿠폰 확정' },
    { role: 'assistant', tool_calls: [{ function: { name: 'create_crm_coupon' } }] },
    { role: 'tool', content: "'봄맞이' 쿠폰을 만들었어요." },
    { role: 'user', content: '아니, 만들지 마' },
  ]
  // One tool is offered because `readTurn` takes a request without tools for an aside and reads
  // only its last paragraph.
  const { turn } = chatFormat.read({ model: 'sample', messages, tools: [{ function: { name: 'read' } }] })
  expect(answerRequest(turn)).toEqual([{ say: expect.stringContaining("'봄맞이' 쿠폰은 그대로 있어요") }])
})

it("doesn't take an attached file's text for a request", () => {
  // Only the first text was typed. The file's content reads like a confirmation, which would be
  // acted on if it were taken for the request.
  const texts = [
    '이 파일로 재고 알려줘',
    'Called the Read tool with the following input: {"filePath":"/stock.csv"}',
    '<path>/stock.csv</path>\n<type>file</type>\n<content>\n1: 쿠폰 확정\n</content>',
  ]
  const messages = [{ role: 'user', content: texts.map((text) => ({ type: 'text', text })) }]
  const { turn } = chatFormat.read({ model: 'sample', messages, tools: [{ function: { name: 'read' } }] })
  expect(turn.request).toBe(texts[0])
})

it('a call has an id of its own also after a restart, since a resumed agent sends the earlier ones along', async () => {
  const ids: string[] = []
  for (const time of [1_000, 2_000]) {
    vi.setSystemTime(time)
    // Makes the next import run the module from its beginning, as a restart does; only the clock
    // has moved on.
    vi.resetModules()
    ids.push((await import('./wire-format.js')).newId('call'))
  }
  expect(new Set(ids).size).toBe(2)
})
