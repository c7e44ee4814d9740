import { typoDistance } from './typo-distance.js'

/** A suggestion on the empty chat page. Cards from the server may have further fields. */
export interface TaskCard {
  id: string
  category: string
  emoji: string
  title: string
  detail: string
  /** "{쇼핑몰}" is replaced by the shop's name; other placeholders stay for the user. */
  promptTemplate: string
  slots: string[]
  approval: string
  signal: { kind: string; params: Record<string, number> } | null
  advertiserCount: number | null
  requestCount: number | null
  reason?: string | null
}

export interface TaskCardSet {
  version: string | null
  generatedAt: string
  cards: TaskCard[]
  shop: string | null
  shopName: string | null
}

export interface TaskCardEvent {
  cardId: string
  version: string | null
  type: 'shown' | 'clicked' | 'sent' | 'dismissed'
  /** ISO time in UTC. */
  at: string
  shop?: string
}

/** The shop for which cards are selected. */
export type CardShop = Pick<TaskCardSet, 'shop' | 'shopName'>

/** The card whose prompt was last inserted into the message box. */
export interface CardDraft {
  cardId: string
  prompt: string
  version: string | null
  shop: string | null
}

const BATCH_SIZE = 100
/** Fewer requests than this recommend nothing. */
const NOTABLE_REQUESTS = 5

const isCount = (value: unknown): value is number => Number.isFinite(value)
const countOf = (value: unknown) => (isCount(value) ? value : 0)

type Ranked = Partial<Pick<TaskCard, 'reason' | 'advertiserCount' | 'requestCount'>>

export const sortCards = <Card extends Ranked>(cards: readonly Card[]): Card[] =>
  cards.toSorted(
    (one, other) =>
      Number(Boolean(other.reason)) - Number(Boolean(one.reason)) ||
      countOf(other.advertiserCount) - countOf(one.advertiserCount) ||
      countOf(other.requestCount) - countOf(one.requestCount),
  )

export const fillPrompt = (template: string, shopName: string | null) =>
  shopName ? template.replaceAll('{쇼핑몰}', () => shopName) : template

export function countLabel({ advertiserCount, requestCount }: Ranked): string {
  if (isCount(advertiserCount)) return `광고주 ${advertiserCount}곳이 맡겼어요`
  return countOf(requestCount) >= NOTABLE_REQUESTS ? `최근 ${requestCount}번 맡겨졌어요` : ''
}

/** Returns whether a sent text still counts as a card's prompt: at most a quarter of it was edited. */
export function isSimilarPrompt(prompt: string, sent: string): boolean {
  const normalize = (text: string) => text.trim().replace(/\s+/g, ' ')
  const [a, b] = [normalize(prompt), normalize(sent)]
  const limit = Math.max(1, Math.floor(a.length / 4))
  if (!a || !b || Math.abs(a.length - b.length) > limit) return false
  const shorter = Math.min(a.length, b.length)
  let start = 0
  while (start < shorter && a[start] === b[start]) start++
  let end = 0
  while (end < shorter - start && a.at(-1 - end) === b.at(-1 - end)) end++
  return typoDistance(a.slice(start, a.length - end), b.slice(start, b.length - end), limit) <= limit
}

/** Creates an event with the current time. */
export const cardEvent = (
  type: TaskCardEvent['type'],
  { cardId, version, shop }: Omit<CardDraft, 'prompt'>,
): TaskCardEvent => ({ cardId, version, type, at: new Date().toISOString(), ...(shop && { shop }) })

/** Queues events until they are posted. Only the named fields are kept: a prompt's text is never sent with them. */
export function createEventQueue() {
  const events: TaskCardEvent[] = []
  return {
    push({ cardId, version, type, at, shop }: TaskCardEvent) {
      events.push({ cardId, version, type, at, ...(shop && { shop }) })
    },
    drain(): TaskCardEvent[][] {
      const batches: TaskCardEvent[][] = []
      while (events.length > 0) batches.push(events.splice(0, BATCH_SIZE))
      return batches
    },
  }
}
