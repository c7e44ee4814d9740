import { createHmac, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setTimeout } from 'node:timers/promises'
import { closeServer, HttpError, LONG_ID, listen, readJson, redirect, sendJson } from '../shared/http.js'
import { VIDEO_FILE_ROUTES } from '../video/video-files.js'
import { adminAccount, startWorkSite } from '../work-site/server.js'
import { createAccessTokens } from './access.js'
import { answerApi, Download } from './api.js'
import { cafe24AccountRoutes } from './cafe24-account.js'
import { keepIn } from './data/kept.js'
import { createShops } from './data/shops.js'
import { createOAuth } from './oauth.js'
import { type LoginProvider, startLoginProvider } from './provider.js'
import { createSessions, type Session } from './session.js'
import { createSignIn } from './sign-in.js'
import { createSupport } from './support.js'
import { createTalvern } from './talvern.js'
import { createTaskCards } from './task-cards.js'
import { createToolService } from './tool-service.js'
import { uploadRoutes } from './uploads.js'

const TYPES = {
  html: 'text/html',
  js: 'text/javascript',
  css: 'text/css',
  svg: 'image/svg+xml',
  map: 'application/json',
}
const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "img-src 'self' data:",
  'media-src blob:',
  "connect-src 'self'",
  "form-action 'self'",
  "frame-ancestors 'none'",
  "base-uri 'none'",
].join('; ')

/** Built pages are next to this file. When run from source, the server uses those of the last build. */
const PAGES = [new URL('./pages/', import.meta.url), new URL('../../dist/sample/shop/pages/', import.meta.url)]

export interface SampleShopOptions {
  port?: number
  /** Where the work site listens when that port is free. */
  workSitePort?: number
  now?: () => number
  /** Signs the session cookies. With the same key, a login stays valid after a restart. */
  sessionKey?: string
  /** Where changes to the shops are kept. Without it, they end with the server. */
  folder?: string
  /** Simulates the delay of tools that depend on another company's server. */
  waitForExternalServer?: () => Promise<void>
  /** Simulates a tool server that is far away: how long it takes for each request. */
  toolServerDelayMs?: number
}

/** Serves the sample shop, its outside sign-in service and its work site on loopback. */
export async function startSampleShop({
  port = 0,
  workSitePort = 0,
  now = Date.now,
  sessionKey = randomBytes(32).toString('hex'),
  folder,
  waitForExternalServer = () => setTimeout(3_000),
  toolServerDelayMs = 0,
}: SampleShopOptions = {}) {
  const pages = PAGES.find((folder) => existsSync(new URL('app/app.js', folder))) ?? PAGES[0]!
  // It stays the same after a restart: while a member is signed in, no page shows it.
  const password = `wren-${createHmac('sha256', sessionKey).update('member password').digest('hex').slice(0, 6)}`
  const shops = createShops(now, folder === undefined ? undefined : keepIn(folder))
  const sessions = createSessions(sessionKey, now)
  const signIn = createSignIn({ shops, sessions, password, provider: () => provider })
  const access = createAccessTokens(sessionKey, now)
  const shared = { key: sessionKey, now, shops, sessions, access }
  const support = createSupport(sessions)
  const talvern = createTalvern({ ...shared, memberIdOf: signIn.memberIdOf })
  const taskCards = createTaskCards(shared)
  const services: Record<string, (request: IncomingMessage, response: ServerResponse, url: URL) => unknown> = {
    ...createToolService({ ...shared, waitForExternalServer, toolServerDelayMs, origin: () => origin }).routes,
    ...createOAuth({ ...shared, origin: () => origin }).routes,
    ...talvern.routes,
    ...taskCards.routes,
    ...uploadRoutes(shops),
    ...support.routes,
    ...VIDEO_FILE_ROUTES,
    ...cafe24AccountRoutes(sessions, shops, adminAccount(sessionKey)),
  }
  let provider: LoginProvider
  let origin = ''
  let offline = false

  async function sendFile(response: ServerResponse, path: string) {
    const type = TYPES[path.split('.').at(-1) as keyof typeof TYPES]
    const content = await readFile(new URL(path, pages)).catch(() => null)
    if (!content) throw new HttpError(404, 'not_found', '없는 파일이에요.')
    response.writeHead(200, {
      'content-type': `${type}; charset=utf-8`,
      'cache-control': 'no-cache',
      'content-security-policy': POLICY,
      'x-content-type-options': 'nosniff',
      'referrer-policy': 'same-origin',
    })
    response.end(content)
  }

  async function answerForShop(request: IncomingMessage, response: ServerResponse, url: URL) {
    const session = sessions.of(request)
    const shop = session && shops.open(session.memberId, session.shopId)
    if (!session || !shop) throw new HttpError(401, 'signed_out', '로그인이 필요해요.')
    // A page that was opened on another shop must not read or change this one.
    const expected = request.headers['x-shop']
    if (expected !== undefined && expected !== session.shopId) {
      throw new HttpError(409, 'shop_changed', '다른 창에서 쇼핑몰을 바꿨어요. 화면을 새로 고쳐 주세요.')
    }
    const method = request.method ?? 'GET'
    if (`${method} ${url.pathname}` === 'POST /api/session/shop') return signIn.chooseShop(request, response, session)
    const account = signIn.accountOf(session)
    const body = method === 'GET' ? {} : await readJson(request)
    const answer = answerApi(method, url.pathname, { shop, account, query: url.searchParams, body })
    if (!(answer instanceof Download)) return sendJson(response, 200, answer)
    response.writeHead(200, {
      'content-type': 'text/csv; charset=utf-8',
      'content-disposition': `attachment; filename="report.csv"; filename*=UTF-8''${encodeURIComponent(answer.name)}`,
    })
    response.end(answer.content)
  }

  /** Sends an event to an open page after each change of its shop, such as one by the agent. */
  function streamChanges(response: ServerResponse, { memberId, shopId }: Session) {
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' })
    response.write(': open\n\n')
    response.on(
      'close',
      shops.open(memberId, shopId)!.watch(() => response.write('data: changed\n\n')),
    )
  }

  async function answerPage(request: IncomingMessage, response: ServerResponse, url: URL) {
    const asset = /^\/assets\/(app|login|theme|provider)\/([a-z-]+\.(?:js|js\.map|css|svg))$/.exec(url.pathname)
    if (asset) return sendFile(response, `${asset[1]}/${asset[2]}`)
    const session = sessions.of(request)
    const isSignedIn = session !== null && shops.open(session.memberId, session.shopId) !== null
    // Where the desktop app's onboarding starts a login.
    if (url.pathname === '/auth') return redirect(response, '/login')
    if (url.pathname === '/login')
      return isSignedIn ? redirect(response, '/dashboard') : sendFile(response, 'login/index.html')
    if (!isSignedIn) {
      return redirect(response, url.pathname === '/' ? '/login' : `/login?next=${encodeURIComponent(url.pathname)}`)
    }
    if (url.pathname === '/') return redirect(response, '/dashboard')
    if (url.pathname === '/changes') return streamChanges(response, session)
    sessions.renew(response, session)
    return sendFile(response, 'app/index.html')
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', origin)
    // Another host name that leads here (DNS rebinding), or another site's page that posts here.
    if (`http://${request.headers.host}` !== origin) {
      if (request.method !== 'GET') throw new HttpError(421, 'wrong_host', '주소가 올바르지 않아요.')
      return redirect(response, `${origin}${url.pathname}${url.search}`)
    }
    if (request.headers.origin !== undefined && request.headers.origin !== origin) {
      throw new HttpError(403, 'wrong_origin', '다른 사이트의 요청은 받지 않아요.')
    }
    const service = services[`${request.method} ${url.pathname.replace(LONG_ID, ':id')}`]
    if (service) return service(request, response, url)
    const isApi = url.pathname.startsWith('/api/')
    if (!isApi && request.method !== 'GET') throw new HttpError(405, 'wrong_method', '없는 요청이에요.')
    if (!isApi) return answerPage(request, response, url)
    const handle = signIn.routeOf(request, url) ?? answerForShop
    return handle(request, response, url)
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      const known =
        error instanceof HttpError ? error : new HttpError(500, 'failed', '문제가 생겼어요. 다시 시도해 주세요.')
      if (known !== error) console.warn(`[sample] ${request.method} ${request.url} failed:`, error)
      if (response.headersSent) return response.destroy()
      sendJson(response, known.status, { error: known.code, message: known.message, fields: known.fields })
    })
  })
  server.on('connection', (socket) => offline && socket.destroy())
  origin = `http://127.0.0.1:${await listen(server, port)}`
  provider = await startLoginProvider({ callback: `${origin}/api/auth/callback`, pages, now })
  const workSite = await startWorkSite({ port: workSitePort, key: sessionKey }).catch(() =>
    startWorkSite({ key: sessionKey }),
  )

  return {
    url: origin,
    /** The outside sign-in service. A browser accepts its certificate by the fingerprint. */
    provider: { url: provider.url, certificate: provider.certificate, fingerprint: provider.fingerprint },
    /** What the members type as their password; the sign-in page shows it too. */
    password,
    workSite,
    shops,
    cookieFor: sessions.cookieFor,
    /** A token for the tools, as the desktop app gets it with a web login. */
    tokenFor: (memberId: string, shopId: string) => access.issue({ memberId, shopId }).access_token,

    offerConversations: support.offerConversations,
    diagnostics: support.diagnostics,
    cardEvents: taskCards.events,
    stallCards: taskCards.stall,

    /** Closes every connection and accepts no new one until it is called with false. */
    setOffline(value: boolean) {
      offline = value
      if (value) server.closeAllConnections()
    },

    async close() {
      await Promise.all([provider.close(), workSite.close(), closeServer(server)])
    },
  }
}

export type SampleShop = Awaited<ReturnType<typeof startSampleShop>>
