import { dayText, koreanTime, mondayOf, monthAround, parseDay, weekdayOf } from '../../shop/data/calendar.js'
import { changeIn, englishChange } from '../language/changes.js'
import { DAY_WORDS, daysIn, numberOf, today } from '../language/periods.js'
import { isEnglish } from '../language/understand.js'
import { afterParticles, isKnown } from '../language/vocabulary.js'
import type { Exchange, Step, Turn } from './scenario.js'
import { dataOf, failed, won } from './shop-answers.js'

export interface Terms {
  kind: 'percent' | 'amount'
  value: number
  minimumOrder: number
  startsOn: string
  endsOn: string
  name: string
}

/** What a request settles. `days` count from the first day, whichever that will be. */
type Named = Partial<Terms> & { days?: number }

const RISKY_SHARE = 0.3
export const OCCASION =
  /(?:봄맞이|봄|여름|가을|겨울|크리스마스|성탄절?|연말|연초|새해|신년|설날?|추석|명절|생일|감사|주말|깜짝|반짝|오픈|이벤트|특가|웰컴|첫 ?구매|재구매|신규|단골|기념|블랙프라이데이|christmas|new year|summer|winter|spring|autumn|welcome|birthday|vip)/

/** "3,000", "5천", "만 오천". In words only where a word begins: "조건 없이" holds no two. */
const SUM = String.raw`(?:(?<![가-힣\d,.%])|(?=\d))(?:(?:(?:\d[\d,.]*|[일이삼사오육칠팔구])? ?[만천백] ?)+|\d[\d,.]*)`
const FIGURES = '일이삼사오육칠팔구'
/** "3,000", "5천", "1만 5천" in won. */
function wonOf(text: string) {
  let total = 0
  for (const [, figure = '', unit] of text.matchAll(/([\d,.]+|[일이삼사오육칠팔구])? ?(만|천|백)?/g)) {
    if (!figure && !unit) continue
    const value = figure
      ? FIGURES.includes(figure)
        ? FIGURES.indexOf(figure) + 1
        : Number(figure.replaceAll(',', ''))
      : 1
    total += value * ({ 만: 10_000, 천: 1_000, 백: 100 }[unit ?? ''] ?? 1)
  }
  return total
}

type Part = [pattern: RegExp, read: (match: string[], terms: Named) => void]
const inDays = (days: number) => dayText(today() + days)
const monthsUntil = (month: string) => (Number(month) - monthAround(today()).month + 12) % 12
/** "12월 30일까지": the next such day. */
const dateBefore = (word: string, field: 'startsOn' | 'endsOn'): Part => [
  new RegExp(`(?:(\\d{1,2})월 ?)?(\\d{1,2})일 ?${word}(?:만)?`),
  ([, month, date], terms) => {
    const ahead = month ? monthsUntil(month) : 0
    const dayAfter = (months: number) => monthAround(today(), months).first + Number(date) - 1
    const day = dayAfter(ahead)
    terms[field] = dayText(day < today() ? dayAfter(ahead + (month ? 12 : 1)) : day)
  },
]

/** What can be settled about a coupon. A pattern takes its words out of the request. */
const PARTS: Part[] = [
  [
    new RegExp(
      `(?:최소|minimum(?: order)?(?: of)?|over|above|at least) ?(?:주문|구매|결제)? ?(?:금액)?(?:은|는|을|를)? ?(${SUM}) ?(?:원|won)?(?: ?이상)?(?:으로|로)?`,
    ),
    ([, sum = ''], terms) => void (terms.minimumOrder = wonOf(sum)),
  ],
  [
    new RegExp(
      `(${SUM}) ?원? ?(?:이상|넘게|부터)(?: ?(?:구매|주문|결제|사면|산|살|사실))?(?: ?(?:시|하면|할 때|때|한))?(?:만|에)?`,
    ),
    ([, sum = ''], terms) => void (terms.minimumOrder = wonOf(sum)),
  ],
  [
    /(\d+)(?:\.0)? ?(?:%|퍼센트|퍼|프로|percent)(?: ?off)?(?:짜리|로|으로)?/,
    ([, value], terms) => void Object.assign(terms, { kind: 'percent', value: Number(value) }),
  ],
  [/반값|half price/, (_, terms) => void Object.assign(terms, { kind: 'percent', value: 50 })],
  [
    new RegExp(`(${SUM}) ?(?:원|won|₩)(?: ?off)?(?:짜리|으로|로)?`),
    ([, sum = ''], terms) => void Object.assign(terms, { kind: 'amount', value: wonOf(sum) }),
  ],
  [
    /(?:(이번|다음|이) ?달|(\d{1,2})월|(?<![가-힣])월(?= ?말))(?: ?말일?)? ?까지(?:만)?|until the end of (?:the|this) month/,
    ([, which, month], terms) => {
      const ahead = month ? monthsUntil(month) : Number(which === '다음')
      terms.endsOn = dayText(monthAround(today(), ahead).last)
    },
  ],
  [
    /(?:(이번|다음) ?주 ?)?([월화수목금토일])요일 ?까지(?:만)?|(이번|다음) ?주 ?(?:까지(?:만)?|만)|(?:이번 ?)?주말 ?까지(?:만)?|until the end of (?:the|this) week/,
    ([, which, name = '일', week = which], terms) => {
      const day = mondayOf(today()) + '월화수목금토일'.indexOf(name) + (week === '다음' ? 7 : 0)
      terms.endsOn = dayText(day < today() ? day + 7 : day)
    },
  ],
  [
    /이번 ?주말 ?에?(?:만)?|주말 ?(?:동안|에|에만)|this weekend/,
    (_, terms) => {
      const sunday = (7 - weekdayOf(today())) % 7
      terms.startsOn = inDays(Math.max(0, sunday - 1))
      terms.endsOn = inDays(sunday)
    },
  ],
  [/오늘 ?(?:하루)?(?:만|까지만|까지)|today only/, (_, terms) => void (terms.endsOn = inDays(0))],
  [/내일 ?까지(?:만)?|until tomorrow/, (_, terms) => void (terms.endsOn = inDays(1))],
  dateBefore('부터', 'startsOn'),
  dateBefore('까지', 'endsOn'),
  [/내일 ?부터|from tomorrow/, (_, terms) => void (terms.startsOn = inDays(1))],
  [/일주일(?: ?(?:동안|간|짜리))?(?:만)?|(?:for )?(?:a|one) week/, (_, terms) => void (terms.days = 7)],
  [new RegExp(`(${DAY_WORDS})(?: ?(?:동안|간|짜리))?(?:만)?`), ([, word], terms) => void (terms.days = numberOf(word))],
  [
    /(\d+|한|두|세|석) ?(일|주일?|달|개월)(?: ?(?:동안|간|짜리))?(?:만)?|(?:for )?(\d+|two|three) (days|weeks|months)/,
    ([, count, unit, en, unitEn], terms) => void (terms.days = numberOf(count ?? en) * daysIn(unit ?? unitEn)),
  ],
  [
    new RegExp(
      `(${OCCASION.source}) ?(?:고객|회원|손님|기념|맞이|시즌)?(?:님)?(?:들)?(?:한테|에게|용|께)? ?(?:줄|드릴|쓸)?`,
    ),
    ([, name = ''], terms) => void (terms.name = name),
  ],
]

const MARKS = /["'“”‘’]([^"'“”‘’]{2,30})["'“”‘’](?:이?라는)? ?(?:이름(?:으로|의)?)?/

/** Reads the terms that a request names. `rest` holds what a coupon can't have. */
export function readTerms(request: string): { terms: Named; rest: string[] } {
  const terms: Named = {}
  let text = request
    .normalize('NFC')
    .toLowerCase()
    .replace(/\{[^}]*\}|새봄결|담솔(?: ?리빙)?/g, ' ')
    .replace(/(?<![가-힣])담(?=[주달])/g, '다음')
    .replace(/([월화수목금토일])욜/g, '$1요일')
  const quoted = MARKS.exec(request)
  if (quoted) text = text.replace(quoted[0].toLowerCase(), ' ')
  for (const [pattern, read] of PARTS) {
    const found = pattern.exec(text)
    if (!found?.[0].trim()) continue
    read(found as string[], terms)
    text = `${text.slice(0, found.index)} ${text.slice(found.index + found[0].length)}`
  }
  if (quoted) terms.name = quoted[1]!.trim()
  const rest = text
    .split(/[\s,.!?~]+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word))
    .filter(
      (word) =>
        afterParticles(word) !== '' &&
        !/^(?:(?:(?:쿠폰)?확정|할인|짜리|이름|기간|조건|발급|고객|쓸|드릴|돌릴)(?:님|들|은|는|이|가|을|를|로|으로|에게|한테|께|만|용|도|의|해|된|되는|할|하는|수|요|이요)*|confirm|off|valid|only|customers?|worth|new|ㄱㄱ)$/.test(
          word,
        ),
    )
    .filter(
      (word) =>
        (/\d/.test(word) && !/^1(?:개|장)?(?:만)?$/.test(word)) ||
        (!isKnown(word) && !changeIn(word) && !englishChange(word)),
    )
  return { terms, rest }
}

function completed(terms: Named): Terms {
  const { kind = 'amount', value = 3_000 } = terms
  const startsOn = terms.startsOn ?? dayText(today())
  const lastDay = (days: number) => dayText(parseDay(startsOn)! + days - 1)
  // A discount that takes a third of the smallest order is worth a higher minimum.
  const least = kind === 'amount' && value / 20_000 >= RISKY_SHARE ? value * 4 : 20_000
  return {
    kind,
    value,
    // The shop takes no discount above the smallest order.
    minimumOrder: Math.max(terms.minimumOrder ?? least, kind === 'amount' ? value : 0),
    startsOn,
    endsOn: terms.days ? lastDay(terms.days) : (terms.endsOn ?? lastDay(14)),
    name: !terms.name || terms.name.endsWith('쿠폰') ? (terms.name ?? '') : `${terms.name} 쿠폰`,
  }
}

const discountText = ({ kind, value }: Pick<Terms, 'kind' | 'value'>) => (kind === 'percent' ? `${value}%` : won(value))
const shareOf = ({ kind, value, minimumOrder }: Terms) =>
  kind === 'percent' ? value / 100 : value / Math.max(1, minimumOrder)

const CHOSEN = /께만|한테만?|에게만?|고객만|회원만|단골|신규|첫 ?구매|vip/i

/** Takes changes of the proposed terms; "make it 7000" needs no unit. */
export function readChanges(request: string, { kind }: Terms): { terms: Named; rest: string[] } {
  const { terms, rest } = readTerms(request)
  const figures = rest.filter((word) => /^\d+(?:으로|로)?$/.test(word))
  if (figures.length !== 1 || terms.value !== undefined) return { terms, rest }
  const value = Number.parseInt(figures[0]!, 10)
  const isPercent = kind === 'percent' ? value <= 100 : value < 100
  return {
    terms: { ...terms, kind: isPercent ? 'percent' : 'amount', value },
    rest: rest.filter((word) => word !== figures[0]),
  }
}

/** The proposed terms with the changes. Another first day leaves the number of days as it was. */
export function amended(terms: Terms, changes: Named): Named {
  const isMoved = changes.startsOn && !changes.endsOn && !changes.days
  return { ...terms, ...(isMoved && { days: parseDay(terms.endsOn)! - parseDay(terms.startsOn)! + 1 }), ...changes }
}

/** Shows the terms. Nothing is made before the user agrees to them. */
export function propose(request: string, known: Named = readTerms(request).terms): string {
  const terms = completed(known)
  const isImpossible = terms.kind === 'percent' ? terms.value < 1 || terms.value > 90 : terms.value < 100
  const discount = discountText(terms)
  const isRisky = shareOf(terms) >= RISKY_SHARE
  if (isEnglish(request)) {
    if (isImpossible) return 'A coupon can take off 1% to 90%, or at least 100원. Nothing has changed.'
    return `Shall I create a coupon for ${discount} off?\n\n${terms.name ? `- Name: ${terms.name}\n` : ''}- Minimum order: ${won(terms.minimumOrder)}\n- Valid: ${terms.startsOn} to ${terms.endsOn}\n- Customers download it themselves\n${isRisky ? `\nThat is a high discount: up to ${Math.round(shareOf(terms) * 100)}% of an order.\n` : ''}\nAnswer "confirm" if that is right.`
  }
  if (isImpossible) return '할인은 1%에서 90% 사이, 금액은 100원부터 정할 수 있어요. 바뀐 것은 없어요.'
  return `${discount} 할인 쿠폰을 만들까요?\n\n${terms.name ? `- 이름: ${terms.name}\n` : ''}- 최소 주문 금액: ${won(terms.minimumOrder)}\n- 기간: ${terms.startsOn}부터 ${terms.endsOn}까지\n- 발급: 누구나 직접 받기\n${CHOSEN.test(request) ? '\n받을 고객을 가려서 줄 수는 없어요.\n' : ''}${isRisky ? `\n할인이 커요. 주문 금액의 ${Math.round(shareOf(terms) * 100)}%까지 될 수 있어요.\n` : ''}\n이대로 좋으면 "쿠폰 확정"이라고 답해 주세요.`
}

/** The terms as the user has seen them. */
export function readProposal(answer: string): Terms | null {
  const [, discount = ''] = /([\d,]+(?:%|원)) (?:할인 쿠폰을 만들까요|off\?)/.exec(answer) ?? []
  const [, startsOn, endsOn] = /(\d{4}-\d\d-\d\d)(?:부터| to) (\d{4}-\d\d-\d\d)/.exec(answer) ?? []
  const [, minimum = ''] = /(?:최소 주문 금액|Minimum order): ([\d,]+)/.exec(answer) ?? []
  if (!discount || !startsOn || !endsOn) return null
  return {
    kind: discount.endsWith('%') ? 'percent' : 'amount',
    value: Number(discount.replace(/\D/g, '')),
    minimumOrder: Number(minimum.replaceAll(',', '')),
    startsOn,
    endsOn,
    name: /(?:이름|Name): (.+)/.exec(answer)?.[1] ?? '',
  }
}

const IS_SETTLED = /쿠폰을 만들었어요|created the coupon|쿠폰을 만들지 않았어요|no coupon was/
const TAKES_BACK =
  /(?:만들|하)지 ?(?:는|도|를)? ?(?:마|말|않)|취소|됐어|필요 ?없|관둬|그만|없던|나중에|보류|안 ?(?:할|만들)|(?:쿠폰|그거|그건|이거)[은을]? ?말고|cancel|don'?t|never ?mind|not now|^no\b|^(?:아니|아뇨)(?:요|야)?[.! ]*$/i

/** The latest proposal that has been neither taken up nor turned down since, whatever was talked about in between. */
export function openProposal(history: readonly Exchange[]): Terms | null {
  const at = history.findLastIndex(({ answer }) => IS_SETTLED.test(answer) || readProposal(answer))
  if (at < 0 || IS_SETTLED.test(history[at]!.answer)) return null
  return history.slice(at + 1).some(({ request }) => TAKES_BACK.test(request))
    ? null
    : readProposal(history[at]!.answer)
}
export const NOT_MADE = { ko: '네, 쿠폰을 만들지 않았어요.', en: 'All right, no coupon was created.' }

function newCoupon({ name, ...terms }: Terms, { request, history }: Turn) {
  const now = koreanTime(Date.now()).toISOString()
  const discount = discountText(terms)
  // Two coupons of one day may have the same terms.
  const title = name || `대화에서 만든 쿠폰 ${now.slice(5, 10)} ${now.slice(11, 16)} ${discount}`
  return {
    ...terms,
    name: title,
    issue: 'download',
    explicit_user_request: true,
    user_request_quote: request,
    request_key: `${title} ${history.length}`,
    ...(shareOf({ name, ...terms }) >= RISKY_SHARE && { acknowledge_risks: true }),
  }
}

function report({ request, results }: Turn) {
  const result = results.at(-1) ?? ''
  const coupon = dataOf<{ coupon: { name: string } }>(result)?.coupon
  if (!coupon) return failed(result)
  return isEnglish(request)
    ? `I created the coupon '${coupon.name}'. It is on the coupon page.`
    : `'${coupon.name}' 쿠폰을 만들었어요. 쿠폰 화면에서 볼 수 있어요.`
}

export const create = (terms: Terms, turn: Turn): Step[] => [
  { call: [{ tool: 'create_crm_coupon', input: newCoupon(terms, turn) }] },
  { say: report },
]
