import { expect, it } from 'vitest'
import { startSampleShop } from '../sample/shop/server.js'
import { makeTestFolder, runApp } from './run-app.js'
it('restores', async () => {
  const shop = await startSampleShop()
  const folder = makeTestFolder('restore')
  shop.offerConversations('m1', [{ id: 'old-1', title: '지난달 쿠폰 정리', updatedAt: Date.now() - 86400000, vendor: 'claude', items: [{ kind: 'user', text: '지난달 쿠폰 정리해 줘' }] }])
  const app = await runApp(folder.folder, { env: { WRENFIELD_URL: shop.url, WRENFIELD_MCP_URL: shop.url + '/mcp' }, values: [`--ignore-certificate-errors-spki-list=${shop.provider.fingerprint}`] })
  try {
    const page = await app.view(/127\.0\.0\.1.*login/ as any).catch(() => null)
    console.log('pages', Object.keys(app))
    const [name, ...value] = shop.cookieFor('m1', 'saebom').split('=')
    console.log(name)
    const rail = await app.view('tasks')
    const web = app.context?.pages?.().find((p: any) => p.url().startsWith(shop.url)) ?? page
    await web.context().addCookies([{ name: name!, value: value.join('='), url: shop.url }])
    const t = Date.now()
    await rail.getByText('지난달 쿠폰').first().waitFor({ timeout: 50000 })
    console.log('restored after', Date.now() - t)
  } finally { console.log(app.output.join('\n')); await app.quit(); await shop.close(); folder.remove() }
}, 90000)
