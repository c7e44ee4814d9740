import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { create, propose, readProposal } from '../sample/model/scenarios/coupon-requests.js'
import type { Scenario } from '../sample/model/scenarios/scenario.js'
import { SCENARIOS } from '../sample/model/scenarios/scenarios.js'
import { startSampleModel } from '../sample/model/server.js'
import { type SampleShop, startSampleShop } from '../sample/shop/server.js'
import { ask, callTools, send, untilReady } from './support/chat-page.js'
import { makeTestFolder, type RunningApp } from './support/run-app.js'
import { runAppOnSample } from './support/sample-app.js'
import { couponsOfLastWeek, openShop } from './support/user-steps.js'

let model: Awaited<ReturnType<typeof startSampleModel>>
let shop: SampleShop
let folder: ReturnType<typeof makeTestFolder>
let app: RunningApp
let chat: Page

/** Leaves time for a correction. */
const SLOW_COUPON: Scenario = {
  name: 'slow coupon',
  when: /^재고를 세고 쿠폰을 만들어 줘$/,
  steps: (turn) => [{ call: [{ shell: 'sleep 8' }] }, ...create(readProposal(propose('10% 쿠폰'))!, turn)],
}

beforeAll(async () => {
  model = await startSampleModel({ scenarios: [SLOW_COUPON, ...SCENARIOS] })
})
afterAll(() => model.close())
beforeEach(async () => {
  shop = await startSampleShop()
  folder = makeTestFolder('shop')
})
afterEach(async () => {
  await app.quit()
  await shop.close()
  folder.remove()
})

async function start(vendor: 'claude' | 'codex' | 'opencode' = 'claude') {
  app = await runAppOnSample(folder.folder, { shop, model }, { vendor })
  chat = await app.view('chat')
}

const lastWeekOf = (shopId: string) => `합계\t${couponsOfLastWeek(shop, shopId)}`

it.each(['claude', 'codex', 'opencode'] as const)(
  '%s reads the shop and makes a coupon that its page shows',
  async (vendor) => {
    await start(vendor)
    const product = await app.view(shop.url)
    await product.getByRole('button', { name: /김서연/ }).click()
    await untilReady(chat, 'connected')
    expect(await ask(chat, '지난주 쿠폰 사용 현황 알려줘')).toContain(lastWeekOf('saebomgyeol'))
    await product.getByRole('link', { name: '쿠폰', exact: true }).click()
    expect(await ask(chat, '새 쿠폰을 만들어 줘')).toContain('쿠폰 확정')
    expect(await ask(chat, '쿠폰 확정')).toContain('쿠폰을 만들었어요')
    await product.getByText('대화에서 만든 쿠폰').waitFor()

    const coupons = () => shop.shops.open('m1', 'saebomgyeol')!.coupons.list().length
    const before = coupons()
    await send(chat, '재고를 세고 쿠폰을 만들어 줘')
    await chat.getByText('sleep 8 실행 중').waitFor()
    await send(chat, '아니, 만들지 마')
    await chat.getByRole('log').getByText('그대로 둘게요. 바뀐 것은 없어요.').waitFor()
    await chat.getByRole('button', { name: '보내기' }).waitFor()
    expect(coupons()).toBe(before)
  },
)

it('comes back by itself after an outage, and stays in the shop of its conversation', async () => {
  shop.setOffline(true)
  await start()
  await untilReady(chat, 'disconnected')
  shop.setOffline(false)
  const product = await app.view(shop.url)
  await product.getByRole('button', { name: /김서연/ }).click()
  await untilReady(chat, 'connected')

  // The first question comes right after a change of the shop.
  await openShop(product, 'damsol')
  expect(await ask(chat, '지난주 쿠폰 사용 현황 알려줘')).toContain(lastWeekOf('damsol'))
  await openShop(product, 'saebomgyeol')
  const otherShop = chat.getByText("이 대화는 '담솔리빙' 일을 이어서 해요.")
  await otherShop.waitFor()
  await chat.evaluate("agent.openExternal('ftp://127.0.0.1')")
  await chat.getByText('이 링크는 앱에서 열 수 없어요.').waitFor()
  expect(await ask(chat, '지난주 쿠폰 이용 현황 알려줘')).toContain(lastWeekOf('damsol'))
  expect(await otherShop.isVisible()).toBe(true)
  const [seen, pressed, filled] = await callTools(
    chat,
    'screen_snapshot',
    ['screen_press', { key: 'Enter' }],
    ['form_invoke', { id: 'previewAudience' }],
  )
  expect(seen).toContain('화면: /')
  for (const answer of [pressed, filled]) expect(answer).toMatch(/^실패: 이 대화는 '담솔리빙' .* '새봄결'/)

  shop.setOffline(true)
  expect(await ask(chat, '지난주 쿠폰 사용 현황은?')).toContain('렌필드 서버')
  shop.setOffline(false)
  expect(await ask(chat, '지난주 쿠폰 이용 현황은?')).toContain(lastWeekOf('damsol'))

  await openShop(product, 'damsol')
  const ownShop = chat.getByText('이 대화의 쇼핑몰이 다시 열렸어요.')
  await ownShop.waitFor()
  await ask(chat, '안녕하세요')
  expect(await ownShop.isVisible()).toBe(false)
})

it("doesn't fall back on the shop before when the server goes away right after a change of the shop", async () => {
  await start()
  const product = await app.view(shop.url)
  await product.getByRole('button', { name: /김서연/ }).click()
  await untilReady(chat, 'connected')
  await openShop(product, 'damsol')
  shop.setOffline(true)
  await send(chat, '지난주 쿠폰 사용 현황 알려줘')
  await chat.getByText('지금 열려 있는 쇼핑몰을 확인하지 못했어요.').waitFor()
  shop.setOffline(false)
  expect(await ask(chat, '지난주 쿠폰 이용 현황 알려줘')).toContain(lastWeekOf('damsol'))
})
