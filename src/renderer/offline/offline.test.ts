import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { usePageBench } from '../../../test/support/page-bench.js'
import { WRENFIELD_URL } from '../../shared/product-constants.js'
import { retryTarget } from './retry-target.js'

const bench = usePageBench()

test('the address that failed is tried again, whatever the shop is called', () => {
  const shop = 'https://shop.example:8443/coupons?sort=new#top'
  const cases = [
    [encodeURIComponent(shop), shop],
    [encodeURIComponent('http://127.0.0.1:4100/ads'), 'http://127.0.0.1:4100/ads'],
    [encodeURIComponent('file://localhost/etc/passwd'), WRENFIELD_URL],
    ['%E0%A4%A', WRENFIELD_URL],
    ['', WRENFIELD_URL],
  ]
  expect(cases.map(([fragment]) => [fragment, retryTarget(`#${fragment}`)])).toEqual(cases)
})

test.each([
  {
    when: 'the network is back',
    async happens(page: Page) {
      await page.context().setOffline(true)
      await page.context().setOffline(false)
    },
  },
  // Its completion can't be observed: the other page comes first.
  { when: 'the user reloads it', happens: async (page: Page) => void page.reload().catch(() => {}) },
])('the page goes to its address when $when, and leaves no trace in the history', async ({ happens }) => {
  const server = createServer((_request, response) => response.end('<title>다시 왔어요</title>'))
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/ads`
  try {
    const { page } = await bench.open('offline', {
      hash: encodeURIComponent(address),
      colorScheme: 'dark',
      bare: true,
    })
    expect(await page.locator('html').getAttribute('data-theme')).toBe('dark')
    expect(await page.locator('#domain').textContent()).toBe(new URL(address).host)
    const entries = await page.evaluate(() => history.length)
    await happens(page)
    await page.waitForURL(address)
    expect(await page.evaluate(() => history.length)).toBe(entries)
  } finally {
    server.close()
  }
})
