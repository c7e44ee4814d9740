import { CHANGE_NAMES, changeIn } from '../language/changes.js'
import type { Clause } from '../language/understand.js'
import type { TopicName } from '../language/vocabulary.js'
import type { Step } from './scenario.js'

const OBJECTS: Partial<Record<TopicName, string>> = {
  ads: '광고를',
  coupons: '쿠폰을',
  campaigns: '캠페인을',
  orders: '주문을',
  products: '상품을',
  inquiries: '문의를',
  segments: '고객군을',
  sales: '매출을',
}
const EXAMPLES: Partial<Record<TopicName, [ko: string, en: string]>> = {
  sales: ['이번 주 매출 어때?', 'How were sales last week?'],
  products: ['지난달에 잘 팔린 상품 보여줘', 'What are my best selling products?'],
  ads: ['광고 성과 좀 알려줘', 'How are the ads doing this month?'],
  coupons: ['10% 할인 쿠폰 만들어줘', 'Create a 10% coupon'],
  inquiries: ['아직 답 안 한 문의 보여줘', 'Any open customer inquiries?'],
  campaigns: ['예약된 캠페인 보여줘', 'Show my scheduled campaigns'],
  customers: ['한 달 동안 많이 산 고객 알려줘', 'Who are my top customers?'],
  orders: ['이번 주 주문 몇 건이야?', 'How were orders last month?'],
}
const USUAL: TopicName[] = ['sales', 'products', 'coupons', 'inquiries']

/** Three requests that work, the ones nearest to what was asked first. */
export function examplesFor(topics: readonly TopicName[], english: boolean) {
  const names = [...new Set([...topics, ...USUAL])].filter((name) => EXAMPLES[name]).slice(0, 3)
  return names.map((name) => `"${EXAMPLES[name]![english ? 1 : 0]}"`).join(', ')
}

const abilities = (topics: readonly TopicName[], english: boolean) =>
  english
    ? `Here is what I can do: ${examplesFor(topics, true)}.`
    : `이런 건 할 수 있어요: ${examplesFor(topics, false)}`

/** Something that the model can't look up. */
export const unknownWords = (words: readonly string[], topics: readonly TopicName[], english: boolean) => {
  const named = [...new Set(words)]
    // A single syllable is no name for anything.
    .filter((word) => word.length > 1)
    .slice(0, 3)
    .map((word) => `'${word}'`)
  if (named.length === 0) return notUnderstood(topics, english)
  return english
    ? `I can't help with ${named.join(', ')}. Nothing has changed. ${abilities(topics, true)}`
    : `${named.join(', ')}까지는 알 수 없어요. 바뀐 것은 없어요. ${abilities(topics, false)}`
}

/** Terms that a coupon of the sample can't have. */
export const impossibleTerms = (words: readonly string[], english: boolean) => {
  const named = [...new Set(words)].slice(0, 3).map((word) => `'${word}'`)
  return english
    ? `A coupon can't have ${named.join(', ')} here. Nothing has changed. I can set the discount, the minimum order and the days: "Create a 10% coupon for a week".`
    : `쿠폰에 ${named.join(', ')}까지는 정할 수 없어요. 바뀐 것은 없어요. 할인, 최소 주문 금액, 기간은 정할 수 있어요: "3만원 이상 사면 10% 할인, 일주일 동안 쓰는 쿠폰 만들어줘"`
}

/** What a clause wants to have done, as the subject of a sentence. */
export function workOf({ change = 'other', topics, rest }: Clause) {
  const object = topics.includes('ads') ? OBJECTS.ads : topics.map((name) => OBJECTS[name]).findLast(Boolean)
  return change === 'other' || !object || rest.some((word) => !changeIn(word))
    ? '부탁하신 일'
    : `${object} ${CHANGE_NAMES[change]}`
}

/** Something that the model can't do. */
export const declineChange = (clause: Clause, english: boolean): Step[] => [
  {
    say: english
      ? `I can't do that. Nothing has changed. ${abilities(clause.topics, true)}`
      : `${workOf(clause)}까지는 못 해요. 바뀐 것은 없어요. ${abilities(clause.topics, false)}`,
  },
]

const notUnderstood = (topics: readonly TopicName[], english: boolean) =>
  english
    ? `I didn't understand all of that, so I have changed nothing. ${abilities(topics, true)}`
    : `다 알아듣지 못해서 아무것도 바꾸지 않았어요. ${abilities(topics, false)}`

export const declineAll = (topics: readonly TopicName[], english: boolean): Step[] => [
  { say: notUnderstood(topics, english) },
]
