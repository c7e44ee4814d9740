/*
 * Plays the outside login service on a local HTTPS server. The account list at /authorize links to
 * /consent, and the posted consent sends the browser back to the callback with a code or an error.
 * The shop then trades the code for an email through redeem. Codes live only in the memory of one
 * running instance, in a map that consent fills and redeem empties.
 */
import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import { escapeHtml, htmlPage, PAGE_HEADERS } from '../shared/html-page.js'
import { closeServer, listen, readBody, redirect } from '../shared/http.js'
import { createLoopbackCertificate } from './certificate.js'
import { MEMBERS } from './data/shops.js'

const CLIENT_ID = 'wrenfield-sample'
const CODE_LIFE_MS = 60_000

const page = (title: string, content: string) =>
  htmlPage({ brand: '이음 계정', stylesheet: '/provider.css', title, content })

/**
 * An external sign-in service, to try a login with redirects to another site and back. Like such services it uses
 * HTTPS, with a self-signed certificate that a browser accepts by its fingerprint.
 */
export async function startLoginProvider(options: { callback: string; pages: URL; now: () => number }) {
  const { callback, pages, now } = options
  const certificate = createLoopbackCertificate()
  const codes = new Map<string, { email: string; until: number }>()

  // State is spread last and goes back unchanged, so that the shop can match the answer to the
  // login it started.
  const leave = (response: ServerResponse, state: string, answer: Record<string, string>) =>
    redirect(response, `${callback}?${new URLSearchParams({ ...answer, state })}`)

  function chooseAccount(query: URLSearchParams) {
    // Each link carries the whole query on, plus the chosen account. Escaping turns the & between
    // parameters into &amp;amp; as an attribute needs.
    const accounts = MEMBERS.map(({ name, email }) => {
      const link = new URLSearchParams([...query, ['account', email]])
      return `<li><a href="/consent?${escapeHtml(link.toString())}"><b>${name}</b><span>${email}</span></a></li>`
    })
    return page(
      '이음 계정으로 로그인',
      `<h1>계정을 골라 주세요</h1><p>렌필드로 계속 이동해요.</p><ul>${accounts.join('')}</ul>
<p class="note">로그인 과정을 보여 주는 체험용 서비스예요.</p>`,
    )
  }

  // The form repeats these values because the POST is checked again, from its body alone.
  function askConsent(query: URLSearchParams) {
    const fields = ['client_id', 'redirect_uri', 'state', 'account'].map(
      (name) => `<input type="hidden" name="${name}" value="${escapeHtml(query.get(name) ?? '')}">`,
    )
    return page(
      '정보 제공 동의',
      `<h1>렌필드에 정보를 제공할까요?</h1><p>${escapeHtml(query.get('account') ?? '')}</p>
<dl><dt>이름</dt><dd>화면에 표시해요</dd><dt>이메일</dt><dd>계정을 확인해요</dd></dl>
<form method="post" action="/consent">${fields.join('')}
<button name="answer" value="yes">동의하고 계속</button><button name="answer" value="no" class="plain">취소</button></form>`,
    )
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', 'https://127.0.0.1')
    // The stylesheet comes before the checks below, since its request has no client parameters.
    if (url.pathname === '/provider.css') {
      response.writeHead(200, { 'content-type': 'text/css; charset=utf-8' })
      response.end(await readFile(new URL('provider/provider.css', pages)))
      return
    }
    const isPost = request.method === 'POST'
    const query = isPost ? new URLSearchParams(await readBody(request)) : url.searchParams
    const isKnown = ['/authorize', '/consent'].includes(url.pathname)
    // The callback must match exactly. A mismatch gets a page instead of a redirect, so no answer
    // goes to an address that was not agreed on.
    if (!isKnown || query.get('client_id') !== CLIENT_ID || query.get('redirect_uri') !== callback) {
      response.writeHead(400, PAGE_HEADERS)
      response.end(page('잘못된 요청', '<h1>로그인 요청이 올바르지 않아요</h1><p>렌필드에서 다시 시작해 주세요.</p>'))
      return
    }
    const state = query.get('state') ?? ''
    if (isPost) {
      const email = query.get('account') ?? ''
      // Anything but an exact yes counts as a refusal, a missing answer included.
      if (query.get('answer') !== 'yes') return leave(response, state, { error: 'access_denied' })
      // 24 bytes give 32 base64url characters, without padding.
      const code = randomBytes(24).toString('base64url')
      codes.set(code, { email, until: now() + CODE_LIFE_MS })
      return leave(response, state, { code })
    }
    response.writeHead(200, PAGE_HEADERS)
    response.end(url.pathname === '/authorize' ? chooseAccount(query) : askConsent(query))
  }

  // The handler is async, so its rejection has to be caught here. The headers may already be out
  // by then, so the connection is dropped instead of answering with an error page.
  const server = createServer({ key: certificate.key, cert: certificate.cert }, (request, response) => {
    answer(request, response).catch((error: unknown) => {
      console.warn('[sample] provider request failed:', error)
      response.destroy()
    })
  })
  // The port is known only once the server listens, so the address is built after that.
  const url = `https://127.0.0.1:${await listen(server)}`

  return {
    url,
    certificate: certificate.cert,
    fingerprint: certificate.fingerprint,

    authorizeUrl: (state: string) =>
      `${url}/authorize?${new URLSearchParams({
        response_type: 'code',
        client_id: CLIENT_ID,
        redirect_uri: callback,
        scope: 'profile email',
        state,
      })}`,

    /** Whose code it is. A code works once. */
    redeem(code: string) {
      // The code is deleted before its age is checked, so an expired one is used up too. A code
      // issued at 0 works at 59,999 ms and is refused at 60,000; unknown codes give null.
      const entry = codes.get(code)
      codes.delete(code)
      return entry && entry.until > now() ? entry.email : null
    },

    close: () => closeServer(server),
  }
}

export type LoginProvider = Awaited<ReturnType<typeof startLoginProvider>>
