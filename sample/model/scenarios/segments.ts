import type { ToolUse } from './scenario.js'
import { type Piece, table } from './shop-answers.js'

interface Segment {
  id: string
  name: string
  description: string
  size: number
}
const SEGMENTS: ToolUse = { tool: 'list_crm_segments', input: {} }
const segmentTable = (segments: Segment[]) =>
  table(
    ['고객군', '인원', '누구'],
    segments.map(({ name, size, description }) => [name, `${size.toLocaleString('ko-KR')}명`, description]),
  )

/** Looks at what customers ask, and stores those who buy often or much. */
export const storeRegulars = (): Piece => ({
  calls: [
    { tool: 'list_customer_inquiries', input: {} },
    {
      tool: 'create_crm_segment',
      input: {
        name: '자주 사는 고객',
        filters: [
          {
            field: 'order_count',
            operator: 'gte',
            value: 3,
            any_of: [{ field: 'total_spent', operator: 'gte', value: 150_000 }],
          },
          { field: 'days_since_order', operator: 'lte', value: 60 },
        ],
      },
    },
  ],
  say([, data]) {
    const { name, size, description } = data!.segment as Segment
    return `'${name}' 고객군을 만들었어요. 지금 ${size.toLocaleString('ko-KR')}명이에요(${description}).`
  },
})

/** The shop's groups of customers. For a new one, a fitting one is named. */
export function showSegments(request: string): Piece {
  const isLapsed = /이탈|뜸|떠난|안 ?(?:온|오는|산|사는)|주문이? ?(?:없|끊)|휴면|잠든|lapsed|churn|inactive/.test(
    request.toLowerCase(),
  )
  const wantsNew = /만들|저장|생성|준비|create|make/.test(request.toLowerCase())
  return {
    calls: [SEGMENTS],
    say([data]) {
      const all = data!.segments as Segment[]
      const lapsed = all.find(({ id }) => id === 'lapsed')!
      if (!isLapsed) {
        return `${wantsNew ? '새 고객군을 저장하는 일까지는 못 해요. 바뀐 것은 없어요. ' : ''}지금 쓸 수 있는 고객군이에요.\n\n${segmentTable(all)}`
      }
      return `마지막 주문이 60일 지난 고객은 ${lapsed.size.toLocaleString('ko-KR')}명이에요. '${lapsed.name}' 고객군이 이미 있어서, 캠페인을 만들 때 받을 고객으로 고를 수 있어요.${wantsNew ? ' 새로 저장한 것은 없어요.' : ''}\n\n${segmentTable([lapsed])}`
    },
  }
}
