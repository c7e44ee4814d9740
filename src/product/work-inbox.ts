import { singleFlight } from '../base/single-flight.js'
import { firstCharacters } from '../shared/cut-text.js'
import { fieldsOf, listOf, textOr } from '../shared/read-value.js'
import { isAllowedWebUrl } from '../shared/web-rules.js'

const DAY_MS = 24 * 60 * 60_000
const MAX_IDS = 500
const MAX_NOTIFICATIONS = 3
const FAILURES_BEFORE_BACKOFF = 3
const BACKOFF_TICKS = 6
const LONGEST_TITLE = 80
const LONGEST_BODY = 120

/** An event in the shop that needs the user, as the server sent it. */
export type WorkInboxSignal = Record<string, unknown> & { id: number }

export interface WorkInboxState {
  initialized: boolean
  /** Signals that must not be announced again, oldest first. */
  ids: number[]
}

interface Options {
  fetchSignals(): Promise<{ status?: number; items?: unknown } | null>
  /** Shows a notification; `extraCount`: further signals that it covers. Returns false when it was not shown. */
  notify(item: WorkInboxSignal, extraCount: number): unknown
  store: { load(): unknown; save(state: WorkInboxState): void }
  now?: () => number
  intervalMs?: number
  minPriority?: number
}

const isSignal = (item: Record<string, unknown>): item is WorkInboxSignal => Number.isSafeInteger(item.id)

/** Polls the shop's work inbox and announces each urgent signal once. */
export function createWorkInboxNotifier({
  fetchSignals,
  notify,
  store,
  now = Date.now,
  intervalMs = 10 * 60_000,
  minPriority = 70,
}: Options) {
  let failures = 0
  let skipped = 0
  let timer: NodeJS.Timeout | undefined

  async function announce(items: unknown[]) {
    const { initialized, ids } = fieldsOf(store.load())
    const seen = new Set<number>(Array.isArray(ids) ? ids.filter(Number.isSafeInteger).slice(-MAX_IDS) : [])
    const save = () => store.save({ initialized: true, ids: [...seen].slice(-MAX_IDS) })
    const checked = new Set<number>()
    const candidates: WorkInboxSignal[] = []
    for (const item of items.map(fieldsOf).filter(isSignal)) {
      if (seen.has(item.id) || checked.has(item.id)) continue
      checked.add(item.id)
      const isRecent = Date.parse(String(item.createdAt)) >= now() - DAY_MS
      // The first look at a shop doesn't announce old signals.
      if (initialized !== true && !isRecent) seen.add(item.id)
      else if (typeof item.priority === 'number' && item.priority >= minPriority) candidates.push(item)
    }
    for (const [index, item] of candidates.slice(0, MAX_NOTIFICATIONS).entries()) {
      const covered = index === MAX_NOTIFICATIONS - 1 ? candidates.slice(MAX_NOTIFICATIONS) : []
      if ((await notify(item, covered.length)) === false) break
      for (const { id } of [item, ...covered]) seen.add(id)
      save()
    }
    save()
  }

  // Failures are not logged: a user who is signed out or offline has one at every poll.
  const poll = singleFlight(async () => {
    try {
      const { status = 200, items } = (await fetchSignals()) ?? {}
      if (status !== 200 || !Array.isArray(items)) throw new Error(`no signals: ${status}`)
      failures = 0
      await announce(items)
    } catch {
      failures += 1
    }
  })

  function tick() {
    if (failures >= FAILURES_BEFORE_BACKOFF && ++skipped < BACKOFF_TICKS) return null
    skipped = 0
    return poll()
  }

  return {
    poll,
    tick,
    start() {
      if (timer) return
      timer = setInterval(tick, intervalMs).unref()
      void poll()
    },
    stop: () => clearInterval(timer),
  }
}

/** `shopName`: with two shops only that tells whose customer it is about. */
export function noticeOf({ title, summary }: WorkInboxSignal, extraCount: number, shopName: string | null) {
  const suffix = extraCount > 0 ? ` 외 ${extraCount}건` : ''
  return {
    title: `${shopName ? `${shopName} · ` : ''}챙길 일: ${firstCharacters(textOr(title, '').trim() || '새 업무', LONGEST_TITLE)}`,
    body: firstCharacters(textOr(summary, ''), LONGEST_BODY - suffix.length) + suffix,
  }
}

/** Returns the page that a click on a signal's notification opens: always one of the web app. */
export function pageOf({ linkUrl, actions }: WorkInboxSignal, wrenfieldUrl: string): string {
  const action = listOf(actions)
    .map(fieldsOf)
    .find(({ type, href }) => type === 'open_dashboard' && typeof href === 'string')
  const own = [textOr(linkUrl, ''), textOr(action?.href, '')]
    .filter((address) => address.trim() && URL.canParse(address, wrenfieldUrl))
    .map((address) => new URL(address, wrenfieldUrl).href)
    .find((address) => isAllowedWebUrl(address, wrenfieldUrl))
  return own ?? new URL('/dashboard', wrenfieldUrl).href
}
