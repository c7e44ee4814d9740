/*
 * Runs the task cards client against a fake `fetch` that records each request before it answers.
 * The tests cover the request for cards, the fallback to the built-in set, and the filtering and
 * batching of events. The 50 ms limit set in `open` keeps the case of a login that never settles
 * short.
 */
import { expect, test } from 'vitest'
import { builtInCards, createTaskCardsClient } from './task-cards-client.js'

const SHOP = { shop: '몰 1', shopName: '몰 이름' }
const CARD = { id: 'a', title: '제목', promptTemplate: '해줘' }

function open(answer: () => Promise<Response>, getCookie = async () => 'login=1') {
  const asked: { url: string; init?: RequestInit }[] = []
  const client = createTaskCardsClient({
    wrenfieldUrl: 'https://shop.test',
    getCookie,
    getShop: () => SHOP,
    fallback: builtInCards(),
    requestMs: 50,
    fetch(url, init) {
      asked.push({ url: String(url), init })
      return answer()
    },
  })
  return { client, asked }
}

test("the server's cards are asked for with the login and the shop", async () => {
  const { client, asked } = open(async () => Response.json({ version: 'v', shop: 'x', cards: [null, CARD] }))
  // `null` fails the card check and is dropped. The served `shop: 'x'` loses to the client's own
  // shop, which is spread last.
  expect(await client.getCards()).toEqual({ version: 'v', cards: [CARD], ...SHOP })
  expect([asked[0]?.url, asked[0]?.init?.headers]).toEqual([
    'https://shop.test/api/desktop/task-cards?shop=%EB%AA%B0+1',
    { 'x-wrenfield-desktop': '1', cookie: 'login=1' },
  ])
})

test.each<[string, ...Parameters<typeof open>]>([
  ['no server', () => Promise.reject(new Error('refused'))],
  ['an error', async () => Response.json({ cards: [CARD] }, { status: 500 })],
  ['a page', async () => new Response('<html>')],
  ['no usable card', async () => Response.json({ cards: [7, { id: 'a' }] })],
  ['a login that is never read', async () => Response.json({ cards: [CARD] }), () => new Promise(() => {})],
])('the built-in cards stand in after %s', async (_, ...world) => {
  const { cards, ...set } = await open(...world).client.getCards()
  expect(set).toMatchObject({ version: '2026-11-14.0', ...SHOP })
  // The fallback clears `reason` on its cards, and the set of ids would come out smaller than 27
  // if two cards shared one.
  expect(new Set(cards.filter(({ reason }) => reason === null).map(({ id }) => id)).size).toBe(27)
})

test('valid events are posted once, in batches and without anything else', async () => {
  const { client, asked } = open(() => Promise.reject(new Error('refused')))
  const event = { cardId: 'a', version: null, type: 'shown', at: '2026-11-13T00:00:00Z' }
  // A shop name of 257 characters is one over the limit: the event is kept, but without its shop.
  for (let count = 0; count < 101; count++) client.queueEvent({ ...event, prompt: '비밀', shop: 'x'.repeat(257) })
  // An unknown type, a missing version and an empty card id each make the event invalid, though a
  // `null` version is accepted.
  for (const change of [{ type: 'liked' }, { version: undefined }, { cardId: '' }]) {
    client.queueEvent({ ...event, ...change })
  }
  // This call empties the queue before it first waits, so the second call sends nothing new and
  // waits for the same posts.
  void client.flush()
  await client.flush()
  expect(asked.map(({ init }) => JSON.parse(String(init?.body)).events)).toEqual([Array(100).fill(event), [event]])
})
