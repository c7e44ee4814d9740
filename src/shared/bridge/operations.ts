/** The words in which a bridge between a page and the main process is declared. */

/** What a page is to the app. The main process knows it from the view that it made, never from what a page says. */
export type PageRole = 'titlebar' | 'rail' | 'usage' | 'chat' | 'setup' | 'toolbar' | 'product'

/** A question that the main process answers. `refusal` is the answer for a page that may not ask. */
export interface RequestOperation<Values extends unknown[], Answer> {
  readonly kind: 'request'
  readonly from: readonly PageRole[]
  readonly refusal: unknown
  readonly types?: (...values: Values) => Answer
}
/** A message without an answer; from a page that may not send it, it is dropped. */
export interface NoticeOperation<Values extends unknown[]> {
  readonly kind: 'notice'
  readonly from: readonly PageRole[]
  readonly types?: (...values: Values) => void
}
/** News from the main process. */
export interface EventOperation<Payload> {
  readonly kind: 'event'
  readonly types?: (payload: Payload) => void
}
/** Answered before the page goes on; only for what the first paint needs. */
export interface QueryOperation<Answer> {
  readonly kind: 'query'
  readonly types?: () => Answer
}
/** Answered within the page process. */
export interface LocalOperation<Values extends unknown[], Answer> {
  readonly kind: 'local'
  readonly types?: (...values: Values) => Answer
}

export type Operation =
  | RequestOperation<never[], unknown>
  | NoticeOperation<never[]>
  | EventOperation<never>
  | QueryOperation<unknown>
  | LocalOperation<never[], unknown>
export type BridgeTable = Record<string, Operation>

/** The main process looks at every value itself: what a page sends is unknown, whatever the table says. */
export type Unknowns<Values extends unknown[]> = { [Index in keyof Values]: unknown }

/** The object that a page sees. */
export type PageSide<Table extends BridgeTable> = {
  readonly [Name in keyof Table]: Table[Name] extends RequestOperation<infer Values, infer Answer>
    ? (...values: Values) => Promise<Answer>
    : Table[Name] extends NoticeOperation<infer Values>
      ? (...values: Values) => void
      : Table[Name] extends EventOperation<infer Payload>
        ? (callback: (payload: Payload) => void) => void
        : Table[Name] extends QueryOperation<infer Answer>
          ? () => Answer
          : Table[Name] extends LocalOperation<infer Values, infer Answer>
            ? (...values: Values) => Answer
            : never
}

export function request<Values extends unknown[], Answer>(rule: {
  from: readonly PageRole[]
  refusal: unknown
}): RequestOperation<Values, Answer> {
  return { kind: 'request', ...rule }
}
export function notice<Values extends unknown[]>(rule: { from: readonly PageRole[] }): NoticeOperation<Values> {
  return { kind: 'notice', ...rule }
}
export const event = <Payload>(): EventOperation<Payload> => ({ kind: 'event' })
export const query = <Answer>(): QueryOperation<Answer> => ({ kind: 'query' })
export const local = <Values extends unknown[], Answer>(): LocalOperation<Values, Answer> => ({ kind: 'local' })
