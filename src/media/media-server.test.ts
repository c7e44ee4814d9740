/*
 * Runs the media server against real files in a temporary folder and a real HTTP server on this
 * computer. Requests go through handle, with allow and savable beside it, so the ledger, the cache
 * and the type check are tested together. Each test gets its own folder, ledger and media server,
 * while the HTTP server is shared by the web tests and lists the requests that reach it. That list
 * proves what was asked, and above all what was not.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo, LookupFunction } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { toMediaUrl } from '../shared/media-rules.js'
import { createMediaServer, type MediaServer } from './media-server.js'
import { createUrlLedger, type UrlLedger } from './url-ledger.js'

/**
 * The first 12 bytes decide the type and the rest is filler, 4108 bytes in all.
 */
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a0000000d', 'hex'), Buffer.alloc(4096, 7)])
/**
 * Served below under a picture's name and content type, to show that neither of them counts.
 */
const PAGE = '<!doctype html><script>alert(1)</script>'

let folder: string
let ledger: UrlLedger
let media: MediaServer
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'wfd-media-'))
  ledger = createUrlLedger()
})
// The cache lies in this folder too, so no download outlives its test.
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Wraps the source in a media address, as handle expects it, and reads the whole body, since a
 * refusal also arrives as a response and not as an error.
 */
async function ask(source: string, range?: string) {
  const headers = new Headers(range ? { range } : {})
  const response = await media.handle({ url: toMediaUrl(source), headers })
  const body = Buffer.from(await response.arrayBuffer())
  return { status: response.status, headers: Object.fromEntries(response.headers), body, text: body.toString() }
}

describe('files', () => {
  beforeEach(() => {
    media = createMediaServer({ cacheDir: join(folder, 'cache'), ledger })
  })

  it('serves a picture, whole or in part, by its path and as Markdown writes it', async () => {
    const path = join(folder, '그림 1.png')
    writeFileSync(path, PNG)
    const whole = await ask(path)
    expect(whole).toMatchObject({
      status: 200,
      headers: { 'content-type': 'image/png', 'x-content-type-options': 'nosniff', 'accept-ranges': 'bytes' },
    })
    expect(whole.body.equals(PNG)).toBe(true)
    const part = await ask(path, 'bytes=10-19')
    expect(part).toMatchObject({
      status: 206,
      headers: { 'content-range': `bytes 10-19/${PNG.length}`, 'content-length': '10' },
    })
    // The end of a range is inclusive and that of subarray is not: bytes 10-19 are the ten bytes
    // of subarray(10, 20).
    expect(part.body.equals(PNG.subarray(10, 20))).toBe(true)
    expect(await media.savable(path)).toEqual({ ok: true, filename: path, name: '그림 1.png' })
    expect(await media.allow(path)).toEqual({ ok: true, mime: 'image/png' })
  })

  it.each(['그림 1.png', '50% 할인 배너.png', '50%할인.png', 'sale 50%.png', '신상#1.png', '100%25.png'])(
    'finds %s as Markdown writes its path',
    async (name) => {
      writeFileSync(join(folder, name), PNG)
      const path = join(folder, name)
      // encodeURI also turns a percent sign into %25, which the replacement takes back. The path
      // 'sale 50%.png' becomes 'sale%2050%.png', where only %20 may be decoded. '100%25.png' stays
      // as it is and has to be found before any decoding, which would make it '100%.png'.
      const sources = [path, pathToFileURL(path).href].map((each) => encodeURI(each).replaceAll('%25', '%'))
      expect(await Promise.all(sources.map(async (source) => (await ask(source)).status))).toEqual([200, 200])
    },
  )

  it('plays a video of up to 200 MiB, and still saves a larger one', async () => {
    const video = join(folder, 'video.mp4')
    writeFileSync(video, Buffer.from('0000001c667479706d703432', 'hex'))
    // Extends the few written bytes with zeros to exactly the limit, which is still allowed; one
    // byte more is refused.
    truncateSync(video, 200 * 1024 ** 2)
    expect((await ask(video, 'bytes=1000-1009')).status).toBe(206)
    truncateSync(video, 200 * 1024 ** 2 + 1)
    expect((await ask(video, 'bytes=1000-1009')).status).toBe(413)
    // Saving checks the type but not the size.
    expect(await media.savable(video)).toEqual({ ok: true, filename: video, name: 'video.mp4' })
  })

  it('refuses what is no medium, whatever its name', async () => {
    writeFileSync(join(folder, 'page.png'), PAGE)
    writeFileSync(join(folder, 'large.png'), Buffer.concat([PNG, Buffer.alloc(20 * 1024 * 1024)]))
    mkdirSync(join(folder, 'folder.png'))
    // An invalid escape such as %zz stays in the path, so that file is merely missing. An address
    // that URL can't parse throws an ordinary error instead of a refusal, hence the 500.
    const answers = [
      [join(folder, 'page.png'), 415, '그림이나 영상 형식이 아니에요.'],
      [join(folder, 'large.png'), 413, '파일이 너무 커요.'],
      [join(folder, 'folder.png'), 404, '파일이 아니에요.'],
      [join(folder, 'missing.png'), 404, '파일이 없어요.'],
      ['relative/path.png', 400, '절대 경로가 아니에요.'],
      ['javascript:alert(1)', 400, '절대 경로가 아니에요.'],
      ['file:///%zz', 404, '파일이 없어요.'],
      ['file://[', 500, '미디어를 열지 못했어요: Invalid URL'],
    ] as const
    for (const [source, status, text] of answers) {
      expect(await ask(source)).toMatchObject({
        status,
        text,
        headers: { 'content-type': 'text/plain; charset=utf-8', 'x-content-type-options': 'nosniff' },
      })
    }
    const refused = { ok: false, error: '그림이나 영상 형식이 아니에요.' }
    // The folder exists, so savable calls it no medium, where handle answers that it is no file.
    expect(await media.savable(join(folder, 'folder.png'))).toEqual(refused)
    expect(await media.allow('file://[')).toEqual({ ok: false, error: '열 수 있는 주소가 아니에요.' })
  })
})

describe('the web', () => {
  let server: Server
  let port: number
  // Filled before a page answers, so it also holds requests that fail or stay open.
  const seen: { url: string; headers: object }[] = []
  const redirect =
    (location: string): RequestListener =>
    (_request, response) => {
      response.writeHead(302, { location }).end()
    }
  const pages: Record<string, RequestListener> = {
    '/a.png': (_request, response) => response.end(PNG),
    '/lies.png': (_request, response) => response.writeHead(200, { 'content-type': 'image/png' }).end(PAGE),
    '/typed-as-text': (_request, response) => response.writeHead(200, { 'content-type': 'text/html' }).end(PNG),
    '/empty': (_request, response) => response.end(),
    '/error': (_request, response) => response.writeHead(500).end(PNG),
    '/cut.png': (_request, response) => {
      response.writeHead(200, { 'content-length': PNG.length * 2 })
      // Cuts the connection once the first half of the declared length is written, so the download
      // fails after its part file may have been started.
      response.write(PNG, () => response.destroy())
    },
    '/declared': (_request, response) => response.writeHead(200, { 'content-length': 300 * 1024 ** 2 }).flushHeaders(),
    '/endless.png': (_request, response) => {
      response.write(PNG)
      const piece = Buffer.alloc(1024 * 1024)
      const write = () => {
        // write returns false when the buffer is full, and 'drain' continues from there. No length
        // is declared, so only counting the received bytes can end this download.
        while (response.writable && response.write(piece));
      }
      response.on('drain', write)
      write()
    },
    '/silent': () => {},
    '/stalls.png': (_request, response) => response.write(PNG),
    '/once': redirect('/a.png'),
    '/round': redirect('/round'),
    '/inside': redirect('http://169.254.169.254/latest/meta-data'),
    '/to-file': redirect('file:///etc/passwd'),
  }

  beforeAll(async () => {
    server = createServer((request, response) => {
      seen.push({ url: request.url!, headers: request.headers })
      // The query is dropped for the choice of the page, but stays in the recorded address.
      pages[request.url!.split('?')[0]!]!(request, response)
    })
    // Port 0 lets the system choose a free port, so addresses can be built only after this.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    port = (server.address() as AddressInfo).port
  })
  afterAll(() => {
    // Some pages leave their response open, and close alone would wait for those connections.
    server.closeAllConnections()
    server.close()
  })
  beforeEach(() => {
    seen.length = 0
    media = createMediaServer({ cacheDir: join(folder, 'cache'), ledger, web: { lookup } })
  })
  /** Every name resolves to the test's server. */
  const lookup: LookupFunction = (_name, _options, callback) => callback(null, [{ address: '127.0.0.1', family: 4 }])
  // The host name passes the check for private hosts, while the lookup leads it to the test's
  // server.
  const at = (path: string) => `http://pictures.example:${port}${path}`

  it('asks only for known addresses, as nobody in particular, and once', async () => {
    // The login in the address must not be sent: the list of headers below has no authorization,
    // and no cookie or referer either.
    const address = at('/a.png?token=1').replace('://', '://user:password@')
    expect(await ask(address)).toMatchObject({ status: 403, text: '확인되지 않은 주소예요.' })
    expect(await media.savable(address)).toEqual({ ok: false, error: '확인되지 않은 주소예요.' })
    expect(seen).toEqual([])

    ledger.remember(`배너예요: ${address} `)
    // Three callers at once, one with a fragment and a range, lead to the single request expected
    // below: the fragment doesn't count, and the running download is shared.
    const answers = await Promise.all([ask(address), ask(`${address}#1`, 'bytes=0-3'), media.allow(address)])
    // handle gives a response with a status, allow a result with ok.
    expect(answers.map((answer) => ('status' in answer ? answer.status : answer.ok))).toEqual([200, 206, true])
    expect((await ask(address)).body.equals(PNG)).toBe(true)
    // After a restart the ledger is empty, and the download still there.
    ledger.clear()
    // The cached file alone is enough for access here, without a new request.
    expect((await ask(address)).status).toBe(200)
    expect(seen.map(({ url }) => url)).toEqual(['/a.png?token=1'])
    expect(Object.keys(seen[0]!.headers).sort()).toEqual([
      'accept',
      'accept-encoding',
      'connection',
      'host',
      'user-agent',
    ])
  })

  it('lets the user open an address, and only then', async () => {
    expect(await media.allow(at('/once'))).toEqual({ ok: true, mime: 'image/png' })
    expect(await media.allow(at('/typed-as-text'))).toEqual({ ok: true, mime: 'image/png' })
    // No ledger entry was made by hand: allow has added the address after finding a medium behind
    // the redirect.
    expect((await ask(at('/once'))).status).toBe(200)
    expect(await media.allow(at('/lies.png'))).toEqual({ ok: false, error: '그림이나 영상 형식이 아니에요.' })
    // An address enters the ledger only after its type is known, so a failed attempt leaves no
    // permission behind.
    expect(ledger.has(at('/lies.png'))).toBe(false)
  })

  it.each([
    ['/lies.png', '그림이나 영상 형식이 아니에요.'],
    ['/declared', '파일이 너무 커요.'],
    ['/endless.png', '파일이 너무 커요.'],
    ['/inside', '사내망 주소는 열지 않아요.'],
    ['/to-file', '주소를 열지 못했어요.'],
    ['/round', '주소를 열지 못했어요.'],
    ['/empty', '주소를 열지 못했어요.'],
    ['/error', '주소를 열지 못했어요.'],
    ['/cut.png', '주소를 열지 못했어요.'],
    ['/silent', '주소를 열지 못했어요.', 100],
    ['/stalls.png', '주소를 열지 못했어요.', 1_000],
  ])('keeps nothing of %s', async (path, text, longestWaitMs = 10_000) => {
    // The two pages that never finish get a short wait, so that their rows end soon; the others
    // keep ten seconds.
    media = createMediaServer({ cacheDir: join(folder, 'cache'), ledger, web: { lookup, longestWaitMs } })
    // Puts the address in the ledger without a download, so that the request below is the first
    // one.
    ledger.allow(at(path))
    expect(await ask(at(path))).toMatchObject({ status: 502, text })
    // Looks into each subfolder, so a leftover part file would show as well as a finished one.
    // Without a cache folder the list is empty too.
    expect(readdirSync(folder).flatMap((name) => readdirSync(join(folder, name)))).toEqual([])
    // The endless redirect is given up after five requests. The other redirects count one, since
    // their targets are refused before anything is sent.
    expect(seen.length).toBe(path === '/round' ? 5 : 1)
  })

  it('opens no address of the local network', async () => {
    const inside = ['http://169.254.169.254/', `http://127.0.0.1:${port}/a.png`, `http://localhost.:${port}/a.png`]
    for (const address of inside) {
      // Even an entry in the ledger doesn't open these. The port is the real one, so a request
      // that slipped through would be recorded.
      ledger.allow(address)
      expect(await ask(address)).toMatchObject({ status: 403, text: '사내망 주소는 열지 않아요.' })
      expect(await media.allow(address)).toEqual({ ok: false, error: '사내망 주소는 열지 않아요.' })
    }
    expect(seen).toEqual([])
  })

  it("reaches the shop's own server there, but no other way leads to it", async () => {
    const shopOrigin = `http://127.0.0.1:${port}`
    media = createMediaServer({ cacheDir: join(folder, 'cache'), ledger, web: { lookup, shopOrigin } })
    // Added here because the target contains the port, which is unknown when the table is written.
    pages['/to-shop'] = redirect(`${shopOrigin}/a.png`)
    const addresses = [`${shopOrigin}/a.png`, `${shopOrigin}/inside`, at('/to-shop'), 'http://127.0.0.1:1/a.png']
    for (const address of addresses) ledger.allow(address)
    const answers = await Promise.all(addresses.map((address) => ask(address)))
    // The shop's server answers directly, but its redirect to another inside address fails, as
    // does a redirect from outside to the shop. The last address has the same host with port 1,
    // which makes it another origin, refused before any request.
    expect(answers.map(({ status }) => status)).toEqual([200, 502, 502, 403])
  })
})
