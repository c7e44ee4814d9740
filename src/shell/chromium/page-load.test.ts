/*
 * Drives `followLoad` with a real page against a small local server whose paths each produce one
 * kind of ending. The steps share one page and build on each other: a load that fails or is
 * stopped must leave the address of the step before, so their order matters.
 */
import { expect, test } from 'vitest'
import { openServer, openShell } from '../../../test/support/open-shell.js'
import { followLoad } from '../../tools/page-load.js'

const KEEPS = `<script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`
const PAGES: Record<string, string> = {
  '/script': `<script>location.href = '/slow'</script>`,
  '/late': `<script>onload = () => location.replace('/slow')</script>`,
  '/keeps': KEEPS,
  '/hanging': '<img src="/never">',
}

test('a load is followed to the page that it ends on, or ends with the reason why there is none', async () => {
  const site = await openServer(({ url = '', socket }, response) => {
    if (url === '/never') return
    if (url === '/broken') return void socket.destroy()
    if (url === '/export') return void response.writeHead(200, { 'content-disposition': 'attachment' }).end('a,b')
    response.writeHead(200, { 'content-type': 'text/html' })
    // The 300 ms delay makes `/slow` arrive well after the page that redirects to it, so following
    // that stopped at the first page would show.
    setTimeout(() => response.end(`<title>${url}</title>${PAGES[url] ?? ''}`), url === '/slow' ? 300 : 0)
  })
  const { shell } = await openShell()
  const page = new shell.WebContentsView().webContents
  const open = async (path: string, signal?: AbortSignal) => {
    const end = await followLoad(page, () => page.loadURL(site + path), { signal })
    return [end, page.getURL().replace(site, '')]
  }
  const move = (step: () => void) => followLoad(page, () => void step())

  for (const path of ['/script', '/late']) expect([path, ...(await open(path))]).toEqual([path, 'arrived', '/slow'])
  expect(await open('/slow#part')).toEqual(['arrived', '/slow#part'])
  expect([await move(page.navigationHistory.goBack), page.getURL()]).toEqual(['arrived', `${site}/slow`])
  expect(await open('/export')).toEqual(['no-page', '/slow'])
  expect(await open('/broken')).toEqual([{ failure: expect.stringContaining('ERR_EMPTY_RESPONSE') }, '/slow'])
  expect(await open('/never', AbortSignal.timeout(500))).toEqual(['stopped', '/slow'])
  const limit = new AbortController()
  // Aborts just after the page is committed, while its image still hangs: the result is `arrived`,
  // not `stopped`.
  page.on('did-navigate', () => setTimeout(() => limit.abort()))
  expect(await open('/hanging', limit.signal)).toEqual(['arrived', '/hanging'])
  expect(await open('/keeps')).toEqual(['arrived', '/keeps'])
  // Chromium heeds `beforeunload` only after a user gesture, which the second argument simulates.
  await page.executeJavaScript('1', true)
  expect(await open('/slow')).toEqual(['stayed', '/keeps'])
})
