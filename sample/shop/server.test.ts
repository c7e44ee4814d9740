/*
 * Tests the sample shop over HTTP and, where the data itself matters, directly on its stores. Most
 * tests share one server with a fixed clock, so what one creates is still there for the next.
 * Tests about another day or a restart build their own instance. Sessions travel as cookie
 * strings, taken from one response and passed to the next call.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { request } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { keepIn } from './data/kept.js'
import type { Coupon, Figures, Overview, Report } from './data/records.js'
import { createShops } from './data/shops.js'
import { type SampleShop, startSampleShop } from './server.js'

/**
 * The offset makes this the same moment on every machine: 06:00 UTC on 17 June 2026.
 */
const NOW = Date.parse('2026-06-17T15:00:00+09:00')
let shop: SampleShop

beforeAll(async () => {
  shop = await startSampleShop({ now: () => NOW })
})
afterAll(() => shop.close())

/**
 * A body makes the call a POST. Redirects are not followed, so that tests can read their location
 * and cookies. The given headers come last and can replace the content type.
 */
function call(path: string, { cookie = '', body, headers }: { cookie?: string; body?: object; headers?: object } = {}) {
  return fetch(shop.url + path, {
    redirect: 'manual',
    method: body ? 'POST' : 'GET',
    headers: { cookie, ...(body && { 'content-type': 'application/json' }), ...headers },
    body: body && JSON.stringify(body),
  })
}
// biome-ignore lint/suspicious/noExplicitAny: the tests compare what is in it
const json = (response: Response) => response.json() as Promise<any>
/**
 * Takes the last cookie that was set and drops its attributes: "a=1; Path=/" becomes "a=1". It
 * throws if the response sets none.
 */
const cookieOf = (response: Response) => response.headers.getSetCookie().at(-1)!.split(';')[0]!

test('a member reaches the shops of that member and no other', async () => {
  const owner = cookieOf(await call('/api/auth/sign-in', { body: { memberId: 'm1' } }))
  const marketer = cookieOf(await call('/api/auth/sign-in', { body: { memberId: 'm2' } }))
  const shopOf = async (cookie: string) =>
    (await json(await call('/api/session/accounts/me', { cookie }))).tenant.tenantId

  // Switching shops answers with a new cookie, and that cookie carries the choice.
  const other = cookieOf(await call('/api/session/shop', { cookie: owner, body: { shopId: 'damsol' } }))
  expect(await shopOf(other)).toBe('damsol')
  expect((await call('/api/session/shop', { cookie: marketer, body: { shopId: 'damsol' } })).status).toBe(403)
  // The refused switch has left the session on its own shop.
  expect(await shopOf(marketer)).toBe('saebomgyeol')

  // The cookie value is the content and its signature, joined by a dot. The content is changed to
  // name the other shop while the old signature stays, so the two no longer match.
  const [content, signature] = marketer.split('=')[1]!.split('.')
  const forged = Buffer.from(Buffer.from(content!, 'base64url').toString().replace('saebomgyeol', 'damsol'))
  const cookie = `authjs.session-token=${forged.toString('base64url')}.${signature}`
  expect((await call('/api/overview', { cookie })).status).toBe(401)
  // A cookie made by the server's own helper is refused as well when the member does not belong to
  // the shop.
  expect((await call('/api/overview', { cookie: shop.cookieFor('m2', 'damsol') })).status).toBe(401)
})

test('a page that was opened on another shop, and another site, change nothing', async () => {
  const cookie = shop.cookieFor('m1', 'damsol')
  const before = shop.shops.open('m1', 'damsol')!.campaigns.list().length
  const body = {
    name: '봄 안내',
    channel: 'sms',
    segmentId: 'all',
    message: '안녕하세요',
    couponId: null,
    sendAt: null,
  }
  // Each case spoils one header of a request that is otherwise accepted.
  const refusals = [
    { headers: { 'x-shop': 'saebomgyeol' }, status: 409 },
    { headers: { origin: 'https://elsewhere.example' }, status: 403 },
    { headers: { 'content-type': 'text/plain' }, status: 415 },
  ]
  for (const { headers, status } of refusals) {
    expect((await call('/api/crm/campaigns', { cookie, body, headers })).status).toBe(status)
  }
  expect(shop.shops.open('m1', 'damsol')!.campaigns.list()).toHaveLength(before)
  // The same body passes with the shop's own origin, which shows that the headers caused the
  // refusals above.
  expect((await call('/api/crm/campaigns', { cookie, body, headers: { origin: shop.url } })).status).toBe(200)
})

test('the overview is the sum of its days, and the reports tell the same', async () => {
  const cookie = shop.cookieFor('m1', 'saebomgyeol')
  const overview: Overview = await json(await call('/api/overview?days=30', { cookie }))
  expect(overview.daily).toHaveLength(30)
  // Without this, figures that are all zero would pass the sums below.
  expect(overview.totals.revenue).toBeGreaterThan(10_000_000)
  for (const name of Object.keys(overview.totals) as (keyof Figures)[]) {
    // Compared exactly, so the daily figures must add up without any rounding difference.
    expect(overview.daily.reduce((sum, day) => sum + day[name], 0)).toBe(overview.totals[name])
  }

  // Takes the range from the overview, so that both cover the same days; grouping by week must not
  // change the totals.
  const read = async (kind: string): Promise<Report> =>
    json(await call(`/api/reports?kind=${kind}&unit=week&from=${overview.from}&to=${overview.to}`, { cookie }))
  const { revenue, orders, couponUses, discount, adSpend, adRevenue } = overview.totals
  // The average order is rounded to a whole number and the return on ads to two decimals: 500
  // earned for 150 spent is 333.3, then 333, then 3.33.
  const average = Math.round(revenue / orders)
  const roas = Math.round((adRevenue / adSpend) * 100) / 100
  expect((await read('sales')).totals).toEqual(['합계', revenue, orders, average, couponUses, discount, adSpend, roas])
  expect((await read('coupons')).totals.slice(0, 3)).toEqual(['합계', couponUses, discount])
  const ads = (await read('ads')).totals
  expect([ads[1], ads[5]]).toEqual([adSpend, adRevenue])
})

test('yesterday looks the same tomorrow', async () => {
  const read = async (now: number) => {
    // Each clock gets its own instance. The report is read from the store and not over HTTP, so
    // the server can be closed before.
    const other = await startSampleShop({ now: () => now })
    const { reports } = other.shops.open('m1', 'damsol')!
    await other.close()
    return reports.report({ kind: 'sales', from: '2026-03-01', to: '2026-06-16' })
  }
  // Forty days lie between the two clocks. The range ends on 16 June, the day before the earlier
  // one, so it is past for both.
  expect(await read(NOW + 40 * 86_400_000)).toEqual(await read(NOW))
})

test('a new coupon is on the list at once, and a faulty one names its fields', async () => {
  const cookie = shop.cookieFor('m2', 'saebomgyeol')
  const input = {
    name: '여름 첫 주문 쿠폰',
    kind: 'amount',
    value: 3000,
    minimumOrder: 20000,
    startsOn: '2026-06-17',
    endsOn: '2026-06-30',
    issue: 'download',
  }
  const { coupon } = await json(await call('/api/crm/coupons', { cookie, body: input }))
  const { items }: { items: Coupon[] } = await json(await call('/api/crm/coupons', { cookie }))
  // The coupon starts on the day of the fixed clock, so it is active right away.
  expect(items.find(({ id }) => id === coupon.id)).toMatchObject({ ...input, status: 'active', used: 0 })

  // Four faults at once: the name was taken by the coupon just created, the amount of 30,000
  // exceeds the minimum order of 20,000, June has no 31st, and the end lies before the start. The
  // second is reported on minimumOrder, not on value.
  const faulty = { ...input, value: 30000, startsOn: '2026-06-31', endsOn: '2026-06-01' }
  const refusal = await call('/api/crm/coupons', { cookie, body: faulty })
  expect(refusal.status).toBe(422)
  expect(Object.keys((await json(refusal)).fields)).toEqual(['name', 'minimumOrder', 'startsOn', 'endsOn'])
})

test('a login through the outside service leaves the site and comes back signed in', async () => {
  /** The location that a page of the service leads to. */
  const visit = (url: string, form?: URLSearchParams) =>
    new Promise<string>((resolve, reject) => {
      // The service signs its own certificate, so the request has to name it as an authority to
      // connect.
      const options = { ca: shop.provider.certificate, method: form ? 'POST' : 'GET' }
      // The unread body is drained to free the connection. Without a location the status comes
      // back as text, such as '200'.
      request(url, options, (response) => resolve(response.resume().headers.location ?? String(response.statusCode)))
        .on('error', reject)
        .end(form?.toString())
    })

  // The empty body makes this a POST. The cookie of the response ties the login to the browser
  // that began it and is needed again below.
  const started = await call('/api/auth/provider', { body: {} })
  const authorize: URL = new URL((await json(started)).url)
  expect(authorize.searchParams.get('redirect_uri')).toBe(`${shop.url}/api/auth/callback`)
  expect(await visit(authorize.href)).toBe('200')

  const form = new URLSearchParams([
    ...authorize.searchParams,
    ['account', 'doyun@saebomgyeol.example'],
    ['answer', 'yes'],
  ])
  // The shop's address is cut off because call puts it in front again.
  const callback = (await visit(`${authorize.origin}/consent`, form)).replace(shop.url, '')
  const cookie = cookieOf(started)
  // Without the cookie from the start, the callback turns even a newly issued code away.
  expect((await call(callback)).headers.get('location')).toBe('/login?failed=provider')

  // Consenting again gives a fresh code, so this arrival does not depend on what became of the
  // first.
  const again = (await visit(`${authorize.origin}/consent`, form)).replace(shop.url, '')
  const arrived = await call(again, { cookie })
  expect(arrived.headers.get('location')).toBe('/dashboard')
  const account = await json(await call('/api/session/accounts/me', { cookie: cookieOf(arrived) }))
  expect(account).toMatchObject({ memberId: 'm2', tenant: { tenantId: 'saebomgyeol', koreanName: '새봄결' } })
  // The same address and cookie fail the second time, as a code can be redeemed once.
  expect((await call(again, { cookie })).headers.get('location')).toBe('/login?failed=provider')

  // A foreign return address gets an error page: visit reports a status, not a location.
  form.set('redirect_uri', 'https://elsewhere.example/')
  expect(await visit(`${authorize.origin}/consent`, form)).toBe('400')
})

test('what was made is there after a restart', () => {
  const folder = mkdtempSync(join(tmpdir(), 'shops-'))
  // Registered before anything is written, so the folder also goes when an expectation fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // Every call builds new stores on the same folder, which stands for a restart: the second can
  // know the first one's work only from what was kept there.
  const open = () => createShops(() => NOW, keepIn(folder)).open('m1', 'saebomgyeol')!
  const first = open()
  // Name and issue are left out, so that the object can serve two coupons and also be matched
  // against the stored one.
  const coupon = { kind: 'percent', value: 10, minimumOrder: 20_000, startsOn: '2026-06-17', endsOn: '2026-06-30' }
  const campaign = {
    name: '감사 인사',
    channel: 'sms',
    segmentId: 'all',
    message: '고마워요.',
    couponId: null,
    sendAt: null,
  }
  expect(first.coupons.create({ ...coupon, name: '여름', issue: 'download' }).ok).toBe(true)
  expect(first.campaigns.create(campaign).ok).toBe(true)
  // Relies on the shop having at least one open conversation from the beginning.
  const waiting = first.messages.list().find(({ status }) => status === 'open')!
  expect(first.messages.reply(waiting.id, '김서연', '오늘 보내 드려요.').ok).toBe(true)
  // The announced size of 3 matches the three bytes of 'abc'. The content has to be in place
  // before the upload is registered.
  const upload = first.assets.announce({ folder: 'meta-ads', name: 'a.png', type: 'image/png', size: 3 })
  upload.content = Buffer.from('abc')
  first.assets.register(upload.id)

  const next = open()
  expect(next.coupons.list().find(({ name }) => name === '여름')).toMatchObject(coupon)
  // A campaign without a send time is kept as a draft.
  expect(next.campaigns.list().find(({ name }) => name === '감사 인사')?.status).toBe('draft')
  expect(next.messages.get(waiting.id)?.messages.at(-1)?.text).toBe('오늘 보내 드려요.')
  expect(next.assets.upload(upload.id)?.content?.toString()).toBe('abc')
  // A new number, so that neither of the two is lost.
  expect(next.coupons.create({ ...coupon, name: '가을', issue: 'download' })).toMatchObject({ coupon: { id: 5002 } })
})
