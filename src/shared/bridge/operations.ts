/** The building blocks for declaring a bridge between a page and the main process. */

/**
 * A page's role decides what it may call. The main process derives it from the view that it created, never from what a
 * page sends.
 */
export type PageRole = 'titlebar' | 'rail' | 'usage' | 'chat' | 'setup' | 'toolbar' | 'webApp'

/** The app's own pages that show one task, or the one that is active. */
export const TASK_PAGES = ['titlebar', 'rail', 'chat', 'setup'] as const satisfies PageRole[]

/** The answer to a page without a task. */
export const NO_TASK = { ok: false, error: '작업 화면에서 요청해 주세요.' } as const

/** A call that the main process answers. `refusal` is returned to a page that may not make it. */
export interface RequestOperation<Values extends unknown[], Answer> {
  readonly kind: 'request'
  readonly from: readonly PageRole[]
  readonly refusal: unknown
  readonly types?: (...values: Values) => Answer
}
/** A message without an answer. From a page that may not send it, it is dropped. */
export interface NoticeOperation<Values extends unknown[]> {
  readonly kind: 'notice'
  readonly from: readonly PageRole[]
  readonly types?: (...values: Values) => void
}
/** An event from the main process. */
export interface EventOperation<Payload> {
  readonly kind: 'event'
  readonly types?: (payload: Payload) => void
}
/** Answered synchronously, for every page; only for what the first paint needs. */
export interface QueryOperation<Answer> {
  readonly kind: 'query'
  readonly types?: () => Answer
}
/** Handled inside the page's own process. */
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

/** An operation as a page sees it. Every subscription returns a function that ends it. */
export type PageOperation<Declared> =
  Declared extends RequestOperation<infer Values, infer Answer>
    ? (...values: Values) => Promise<Answer>
    : Declared extends NoticeOperation<infer Values>
      ? (...values: Values) => void
      : Declared extends EventOperation<infer Payload>
        ? (callback: (payload: Payload) => void) => () => void
        : Declared extends QueryOperation<infer Answer>
          ? () => Answer
          : Declared extends LocalOperation<infer Values, infer Answer>
            ? (...values: Values) => Answer
            : never

/** The object that a page sees. */
export type PageSide<Table extends BridgeTable> = { readonly [Name in keyof Table]: PageOperation<Table[Name]> }

type Answers<Answer> = Answer | ((role: PageRole | null) => Answer)

export function request<Values extends unknown[], Answer>(rule: {
  from: readonly PageRole[]
  refusal: Answers<Answer>
}): RequestOperation<Values, Answer> {
  return { kind: 'request', ...rule }
}
/** A request whose only condition is that the page has a task. */
export const taskRequest = <Values extends unknown[], Answer>(
  from: readonly PageRole[] = TASK_PAGES,
): RequestOperation<Values, Answer> => ({ kind: 'request', from, refusal: NO_TASK })
/** A request that only the chat page may make. */
export const fromChat = <Values extends unknown[], Answer>() =>
  request<Values, Answer | { ok: false; error?: string }>({
    from: ['chat'],
    refusal: { ok: false, error: '채팅에서 요청을 보내 주세요.' },
  })
export function notice<Values extends unknown[]>(rule: { from: readonly PageRole[] }): NoticeOperation<Values> {
  return { kind: 'notice', ...rule }
}
export const event = <Payload>(): EventOperation<Payload> => ({ kind: 'event' })
export const query = <Answer>(): QueryOperation<Answer> => ({ kind: 'query' })
export const local = <Values extends unknown[], Answer>(): LocalOperation<Values, Answer> => ({ kind: 'local' })

/** An operation that two objects offer. The main process handles it under the name in `aliasOf`. */
export type Alias = { readonly aliasOf: string }
export const alias = <Declared extends Operation>(aliasOf: string, operation: Declared): Declared & Alias => ({
  ...operation,
  aliasOf,
})
