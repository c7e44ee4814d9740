import { HttpError } from '../../shared/http.js'
import { dayOf, dayText, parseDay } from '../data/calendar.js'
import { HISTORY_DAYS } from '../data/history.js'
import type { Member, Result } from '../data/records.js'
import type { ShopData, Shops } from '../data/shops.js'

/** The permissions of a token, and the one that a tool needs. */
export const SCOPES = ['shop:read', 'shop:write', 'shop:send'] as const
export type Scope = (typeof SCOPES)[number]

export interface ToolCall {
  shop: ShopData
  shops: Shops
  member: Member
  values: Record<string, unknown>
  now: () => number
  /** The server's own address. */
  origin: string
  /** Simulates the delay of a request to another company's server. */
  waitForExternalServer: () => Promise<void>
}

export interface ToolAnswer {
  message: string
  data: object
  /** Added next to `data` in the structured result. */
  extraContent?: object
}

export interface ShopTool {
  name: string
  title: string
  description: string
  category: string
  scope: Scope
  /** Takes no shop as its target. */
  needsNoShop?: true
  properties?: Record<string, object>
  required?: string[]
  /** A refusal is thrown as an HttpError; the agent reads its sentence. */
  run(call: ToolCall): ToolAnswer | Promise<ToolAnswer>
}

/** Returns the data of a successful shop operation, or throws an error that names the invalid fields. */
export function settled<T extends object>(result: Result<T>) {
  if (result.ok) return result
  const details = Object.entries(result.fields ?? {}).map(([field, complaint]) => `${field}: ${complaint}`)
  throw refuse([result.error, ...details].join('\n'))
}

export function found<T>(value: T | null | undefined, name: string): T {
  if (value === null || value === undefined) throw refuse(`${name} 찾지 못했어요.`)
  return value
}

export const refuse = (message: string) => new HttpError(422, 'refused', message)

export const DAYS = { days: { type: 'integer', enum: [7, 30, 90], description: '최근 며칠(기본 30)' } }

export const PERIOD = {
  from: { type: 'string', description: '시작일(2026-06-01). 생략하면 30일 전' },
  to: { type: 'string', description: '종료일. 생략하면 오늘' },
}

/** The period of a call; by default the last thirty days. */
export function periodOf({ values, now }: Pick<ToolCall, 'values' | 'now'>) {
  const today = dayOf(now())
  const read = (value: unknown, otherwise: number) => (value === undefined ? otherwise : parseDay(String(value)))
  const to = read(values.to, today)
  const from = read(values.from, (to ?? today) - 29)
  const first = today - HISTORY_DAYS + 1
  if (from === null || to === null) throw refuse('날짜를 2026-06-01처럼 적어 주세요.')
  if (from > to) throw refuse('끝나는 날이 시작하는 날보다 빨라요.')
  if (from < first || to > today) throw refuse(`${dayText(first)}부터 오늘까지 볼 수 있어요.`)
  return { from, to, text: `${dayText(from)}~${dayText(to)}` }
}
