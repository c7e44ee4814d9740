/*
 * Builds the inbox of the last 14 days from seeded random numbers and puts the replies written
 * here on top. `threads` makes all conversations anew at each call, and `list`, `get` and `reply`
 * all read through it. The replies are the one thing stored, kept by thread id, so those ids have
 * to come out the same after a restart. As time passes, new inquiries, a colleague's answers and
 * customers' thanks appear by themselves.
 */
import { DAY_MS, dayOf, dayText, startOfDay } from './calendar.js'
import { customerName, type History } from './history.js'
import type { Kept } from './kept.js'
import { createRandom } from './random.js'
import type { Result, Thread, ThreadSummary } from './records.js'
import type { ShopBook } from './shop-book.js'
import { isText } from './validation.js'

type Message = Thread['messages'][number]

const INBOX_DAYS = 14
const CHANNELS = ['상품 문의', '채팅', '상품 문의', '이메일']
const THANKS = [
  '빠른 답변 감사해요!',
  '네, 알겠습니다. 감사합니다 :)',
  '오 그렇군요. 고맙습니다!',
  '확인했어요. 좋은 하루 보내세요.',
]

/** Customer inquiries and the shop's replies. */
export function createMessages(book: ShopBook, history: History, kept: Kept, now: () => number, changed: () => void) {
  // Kept as a list of pairs, because JSON has no form for a Map.
  const replies = new Map(kept.read<[id: number, replies: Message[]][]>('replies', []))

  function readThread(day: number, place: number): Thread | null {
    // A day has at most two threads, so the last digit tells them apart: day 20000 and place 1
    // give 200001.
    const id = day * 10 + place
    const random = createRandom(`${book.shop.id} thread ${id}`)
    const time = startOfDay(day) + random.integer(8 * 60, 22 * 60) * 60_000
    // Today's inquiry may still lie ahead. `threads` drops the null.
    if (time > now()) return null
    // Two steps a day keep the inquiries of neighbouring days apart: with 11 of them, day 20000
    // starts at index 4 and the next day at 6.
    const inquiry = book.inquiries[(day * 2 + place) % book.inquiries.length]!
    // Both days are over, so their orders no longer change and the same one is picked each time.
    // At least one order must exist in them.
    const order = random.pick(history.orders(day - 2, day - 1))
    const customer = customerName(book, order.customer)

    const messages: Message[] = [
      { from: 'customer', author: customer, text: inquiry.text, at: new Date(time).toISOString() },
    ]
    // A colleague replies within three days, unless the inquiry was answered here before. It takes longer than from one
    // day's earliest inquiry to the next day's latest, so that one always waits.
    const answerTime = time + random.between(1.6, 2.6) * DAY_MS
    const own = replies.get(id) ?? []
    // The first reply written here decides: if it came before the colleague's time, the prepared
    // answer and the thanks are left out.
    const ownFirst = own[0] !== undefined && Date.parse(own[0].at) < answerTime
    if (answerTime <= now() && !ownFirst) {
      const at = new Date(answerTime).toISOString()
      messages.push({ from: 'shop', author: '고객지원팀', text: inquiry.answer, at })
      const thanksTime = answerTime + random.integer(4, 300) * 60_000
      if (random.chance(0.45) && thanksTime <= now()) {
        messages.push({
          from: 'customer',
          author: customer,
          text: random.pick(THANKS),
          at: new Date(thanksTime).toISOString(),
        })
      }
    }
    messages.push(...own)
    // ISO texts in UTC sort like the times they stand for.
    messages.sort((one, other) => one.at.localeCompare(other.at))
    const last = messages.at(-1)!
    const items = order.lines.map(({ product, quantity }) => `${book.products[product]!.name} × ${quantity}`)
    // One message from the shop makes a thread 'answered', and a customer's later thanks do not
    // open it again.
    return {
      id,
      customer,
      subject: inquiry.subject,
      channel: random.pick(CHANNELS),
      status: messages.some(({ from }) => from === 'shop') ? 'answered' : 'open',
      lastText: last.text,
      lastAt: last.at,
      order: { number: order.number, day: dayText(dayOf(order.time)), items: items.join(', '), total: order.total },
      messages,
    }
  }

  function threads() {
    const today = dayOf(now())
    return Array.from({ length: INBOX_DAYS }, (_, age) => today - age).flatMap((day) => {
      // A seed of its own for each day keeps the number of threads the same at each call.
      const count = createRandom(`${book.shop.id} threads ${day}`).integer(1, 2)
      return Array.from({ length: count }, (_, place) => readThread(day, place)).filter((thread) => thread !== null)
    })
  }

  // Null also for a thread that has left the 14 days, which `reply` then refuses.
  const get = (id: number) => threads().find((thread) => thread.id === id) ?? null

  return {
    get,

    /** Waiting customers first, then by the latest message. */
    list(): ThreadSummary[] {
      return threads()
        .map(({ messages, order, ...summary }) => summary)
        .sort((one, other) => {
          // Gives -1 when only `one` is open and 1 when only `other` is. With equal status it is
          // 0, and the latest message decides.
          const waiting = Number(other.status === 'open') - Number(one.status === 'open')
          return waiting || other.lastAt.localeCompare(one.lastAt)
        })
    },

    reply(id: number, author: string, text: unknown): Result<{ thread: Thread }> {
      if (!get(id)) return { ok: false, error: '문의를 찾지 못했어요.' }
      if (!isText(text, 1000)) return { ok: false, error: '답장을 1,000자 안으로 적어 주세요.' }
      const message: Message = { from: 'shop', author, text: text.trim(), at: new Date(now()).toISOString() }
      replies.set(id, [...(replies.get(id) ?? []), message])
      // Stored before `changed` is called, so that whoever is told finds the reply already there.
      kept.write('replies', [...replies])
      changed()
      // Read again, so that the answer includes the new message and status.
      return { ok: true, thread: get(id)! }
    },
  }
}

export type Messages = ReturnType<typeof createMessages>
