/*
 * Runs one HTTP server that plays two sites, told apart by the host name in the request. Each
 * request passes the host check, then the login check, and then goes to the public routes or, for
 * paths with `/admin/`, to the admin's. A login is a signed cookie, gained with the password or
 * with a ticket from the partner's pop-up, and no list of sessions is kept. Uploaded photos are
 * remembered by name and size in memory, for as long as the object returned at the start lives.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { closeServer, listen, readBody, readCookies, redirect } from '../shared/http.js'
import { createSigner } from '../shared/signer.js'
import { dashboardPage, memoPage, ordersPage, PATHS, photosPage, TODAYS_ORDERS } from './admin-pages.js'
import { courierPage, loginPage, missingPage, partnerLoginPage, searchPage } from './outside-pages.js'

const COOKIE = 'admin_login'
/**
 * Upper limit for the `rows` parameter, so that one request can't ask for a table of any length.
 */
const MOST_ORDERS = 5_000
/**
 * 30 days of 86,400 seconds, 2,592,000 in all: the cookie's life when the user ticks "keep me
 * logged in".
 */
const MONTH_SECONDS = 30 * 86_400

/** The admin's only account. Its password is derived from the key. */
export const adminAccount = (key: string) => ({
  cafe24Id: 'saebomgyeol',
  cafe24Pw: `mall-${createHmac('sha256', key).update('admin password').digest('hex').slice(0, 10)}`,
})

/**
 * Serves the sites that a shop's operator works in: a Cafe24-like admin and a search page at 127.0.0.1, and a partner's
 * login and a courier's widget at localhost, which a browser takes for another site.
 */
export async function startWorkSite({ port = 0, key = randomBytes(32).toString('hex') } = {}) {
  const account = adminAccount(key)
  const logins = createSigner(key, 'admin')
  const tickets = createSigner(key, 'partner')
  // The same array is handed to the caller, who therefore sees later uploads without asking again.
  const photos: { name: string; bytes: number }[] = []

  // `no-store` makes the browser ask again on each visit, so a page reflects the current login and
  // the current photos.
  function send(response: ServerResponse, html: string, status = 200) {
    response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
    response.end(html)
  }

  async function logIn(request: IncomingMessage, response: ServerResponse) {
    const form = new URLSearchParams(await readBody(request))
    const knowsPassword = form.get('id') === account.cafe24Id && form.get('password') === account.cafe24Pw
    // A ticket replaces both id and password. The refusal comes with status 401 and the form
    // again, now with its alert.
    if (!knowsPassword && !tickets.read(form.get('ticket') ?? '')) {
      return send(response, loginPage({ otherUrl, refused: true }), 401)
    }
    // A checkbox is part of the form data only when ticked, so its presence is enough. Without
    // Max-Age the cookie lasts for the browser session.
    const life = form.has('keep') ? `; Max-Age=${MONTH_SECONDS}` : ''
    response.setHeader('set-cookie', `${COOKIE}=${logins.write({})}; Path=/; HttpOnly; SameSite=Lax${life}`)
    redirect(response, PATHS.dashboard)
  }

  // Expects that the caller has already checked the login; nothing here looks at the cookie.
  async function answerAdmin(request: IncomingMessage, response: ServerResponse, { pathname, searchParams }: URL) {
    switch (`${request.method} ${pathname}`) {
      case `GET ${PATHS.dashboard}`:
        return send(response, dashboardPage(otherUrl))
      case `GET ${PATHS.memo}`:
        return send(response, memoPage())
      case `GET ${PATHS.orders}`:
        // A missing, zero or non-numeric `rows` falls back to the default: none gives 12, `abc`
        // gives 12, 300 gives 300 and 9000 gives 5,000.
        return send(response, ordersPage(Math.min(Number(searchParams.get('rows')) || TODAYS_ORDERS, MOST_ORDERS)))
      case `GET ${PATHS.photos}`:
        return send(response, photosPage(photos.map(({ name }) => name)))
      case `POST ${PATHS.photos}`:
        // The body is read to its end for its length, and the bytes themselves are dropped.
        photos.push({ name: searchParams.get('name') ?? '', bytes: (await buffer(request)).length })
        return send(response, '', 201)
      default:
        return send(response, missingPage(), 404)
    }
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const origin = `http://${request.headers.host}`
    // Only the two names with the chosen port are served; another Host header gets 421,
    // Misdirected Request. It also means that the URL below is built on a known origin.
    if (origin !== url && origin !== otherUrl) return send(response, missingPage(), 421)
    const address = new URL(request.url ?? '/', origin)
    const isLoggedIn = logins.read(readCookies(request).get(COOKIE) ?? '') !== null
    // Comes before the route table, so an unknown admin path also leads to the login page when
    // logged out, and to a 404 when logged in.
    if (address.pathname.includes('/admin/')) {
      return isLoggedIn ? answerAdmin(request, response, address) : redirect(response, PATHS.login)
    }
    switch (`${request.method} ${address.pathname}`) {
      case 'GET /':
        return redirect(response, PATHS.login)
      case `GET ${PATHS.login}`:
        if (isLoggedIn) return redirect(response, PATHS.dashboard)
        return send(response, loginPage({ otherUrl, refused: false }))
      case `POST ${PATHS.login}`:
        return logIn(request, response)
      case `GET ${PATHS.logout}`:
        // Max-Age=0 deletes the cookie. The path must equal the one used in logIn, or the browser
        // would keep the old cookie.
        response.setHeader('set-cookie', `${COOKIE}=; Path=/; Max-Age=0`)
        return redirect(response, PATHS.login)
      case 'GET /partner-login':
        return send(response, partnerLoginPage({ url, ticket: tickets.write({}) }))
      case 'GET /courier':
        return send(response, courierPage())
      case 'GET /search':
        return send(response, searchPage(address.searchParams.get('q') ?? ''))
      default:
        return send(response, missingPage(), 404)
    }
  }

  const server = createServer((request, response) => {
    // A failure may come after the headers were sent, so the connection is cut instead of answered
    // with an error page. The catch also keeps the rejection from going unhandled.
    answer(request, response).catch((error: unknown) => {
      console.warn(`[sample] ${request.method} ${request.url} failed:`, error)
      response.destroy()
    })
  })
  // With port 0 the system picks a free port, so both URLs can be formed only after listening has
  // begun. The functions above read them when a request arrives.
  const chosen = await listen(server, port)
  const url = `http://127.0.0.1:${chosen}`
  const otherUrl = `http://localhost:${chosen}`

  return {
    /** The admin's origin; also the origin of the search page. */
    url,
    otherUrl,
    loginUrl: `${url}${PATHS.login}`,
    account,
    /** What has been uploaded, oldest first. */
    photos,
    close: () => closeServer(server),
  }
}

export type WorkSite = Awaited<ReturnType<typeof startWorkSite>>
