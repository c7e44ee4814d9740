import { readFileSync } from 'node:fs'
import { withTimeout } from '../base/with-timeout.js'
import { onDemand } from '../shared/on-demand.js'
import { fieldsOf } from '../shared/read-value.js'
import {
  type CardShop,
  createEventQueue,
  type TaskCard,
  type TaskCardEvent,
  type TaskCardSet,
} from '../shared/task-cards.js'

const REQUEST_MS = 5_000
const LONGEST_SHOP = 256
const EVENT_TYPES: readonly TaskCardEvent['type'][] = ['shown', 'clicked', 'sent', 'dismissed']

type ServedCards = Omit<TaskCardSet, keyof CardShop>

/** The cards that ship with the app. */
export const builtInCards = onDemand(
  (): ServedCards => JSON.parse(readFileSync(new URL('./task-cards-default.json', import.meta.url), 'utf8')),
)

interface Options {
  wrenfieldUrl: string
  /** The `cookie` header of the task's web app; empty while no member is signed in. */
  getCookie(): Promise<string>
  getShop(): CardShop
  fallback: ServedCards
  fetch?: typeof fetch
  requestMs?: number
}

/** A card that can be drawn and used. */
function isCard(card: unknown): card is TaskCard {
  const { id, title, promptTemplate, category, emoji, detail, reason } = fieldsOf(card)
  return (
    [id, title, promptTemplate].every((field) => typeof field === 'string' && field !== '') &&
    [category, emoji, detail, reason].every((field) => typeof (field ?? '') === 'string')
  )
}

/** Fetches the cards for a task's shop, and reports to the server which of them were shown, clicked and sent. */
export function createTaskCardsClient({
  wrenfieldUrl,
  getCookie,
  getShop,
  fallback,
  fetch: send = fetch,
  requestMs = REQUEST_MS,
}: Options) {
  const queue = createEventQueue()
  const posts = new Set<Promise<unknown>>()

  async function request(path: string, body?: object) {
    const signal = AbortSignal.timeout(requestMs)
    const cookie = await withTimeout(getCookie(), requestMs, '로그인을 제때 읽지 못했어요.')
    return send(new URL(path, wrenfieldUrl), {
      method: body ? 'POST' : 'GET',
      headers: {
        'x-wrenfield-desktop': '1',
        ...(cookie && { cookie }),
        ...(body && { 'content-type': 'application/json' }),
      },
      body: body && JSON.stringify(body),
      // A redirect goes to the sign-in page.
      redirect: 'manual',
      signal,
    })
  }

  async function fetchCards(shop: string | null): Promise<ServedCards | null> {
    const response = await request(`/api/desktop/task-cards${shop ? `?${new URLSearchParams({ shop })}` : ''}`)
    const served = (await response.json()) as ServedCards
    const cards = response.ok && Array.isArray(served?.cards) ? served.cards.filter(isCard) : []
    return cards.length > 0 ? { ...served, cards } : null
  }

  return {
    /** Never rejects: falls back to the built-in cards. */
    async getCards(): Promise<TaskCardSet> {
      const current = getShop()
      const served = await fetchCards(current.shop).catch(() => null)
      const set = served ?? { ...fallback, cards: fallback.cards.map((card) => ({ ...card, reason: null })) }
      return { ...set, ...current }
    },

    /** Ignores an invalid event. */
    queueEvent(event: unknown) {
      const { cardId, version, type: named, at, shop } = fieldsOf(event)
      const type = EVENT_TYPES.find((known) => known === named)
      if (typeof cardId !== 'string' || !cardId || !type || typeof at !== 'string') return
      if (version !== null && typeof version !== 'string') return
      const hasShop = typeof shop === 'string' && shop.length <= LONGEST_SHOP
      queue.push({ cardId, version, type, at, ...(hasShop && { shop }) })
    },

    /** Never rejects, and never retries: an event may be lost, but isn't counted twice. */
    async flush() {
      for (const events of queue.drain()) {
        const post: Promise<unknown> = request('/api/desktop/task-card-events', { events })
          .then((response) => response.body?.cancel())
          .catch(() => {})
          .finally(() => posts.delete(post))
        posts.add(post)
      }
      await Promise.all(posts)
    },
  }
}
