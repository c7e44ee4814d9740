/*
 * Answers the OAuth steps that let a program act for a member in one shop: registration, consent,
 * and the exchange of codes and refresh tokens. Clients, codes and refresh grants are not stored
 * here; signers write them into the strings handed out and read them back when those return. Only
 * the ids of used grants are remembered. Registration has to come first, since authorization reads
 * the redirect addresses and permitted scopes out of the client id.
 */
import { createHash, randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { escapeHtml, htmlPage, PAGE_HEADERS } from '../shared/html-page.js'
import { HttpError, readBody, readJson, redirect, sendJson } from '../shared/http.js'
import { createSigner } from '../shared/signer.js'
import type { AccessTokens } from './access.js'
import { MEMBERS, type Shops } from './data/shops.js'
import type { Sessions } from './session.js'
import { SCOPES, type Scope } from './tools/tool.js'

const CODE_LIFE_MS = 60_000
const SCOPE_NAMES: Record<Scope, string> = {
  'shop:read': '쇼핑몰 자료 보기',
  'shop:write': '쿠폰과 캠페인 만들기',
  'shop:send': '고객에게 보내기',
}

interface Client {
  redirectUris: string[]
  scopes: Scope[]
}
interface Grant {
  id: string
  clientId: string
  memberId: string
  shopId: string
  scopes: Scope[]
}
/**
 * Carries what the token step has to compare: the redirect address, the challenge, and the time
 * when the code runs out.
 */
type Code = Grant & { redirectUri: string; challenge: string; until: number }

interface OAuthDependencies {
  key: string
  now: () => number
  origin: () => string
  shops: Shops
  sessions: Sessions
  access: AccessTokens
}

/**
 * Filtering the known scopes drops unknown words and repeats, and gives a fixed order. A missing
 * value gives an empty list.
 */
const scopesIn = (text: unknown) =>
  SCOPES.filter((scope) =>
    String(text ?? '')
      .split(/\s+/)
      .includes(scope),
  )

/** Native programs receive the redirect on loopback. */
function isLoopback(address: unknown) {
  // `new URL` throws on text it cannot parse, so `canParse` has to come first.
  const url = typeof address === 'string' && URL.canParse(address) ? new URL(address) : null
  return url?.protocol === 'http:' && url.hostname === '127.0.0.1'
}

/** Lets programs connect to the shop's tools: registration, consent, and tokens whose refresh works once. */
export function createOAuth({ key, now, origin, shops, sessions, access }: OAuthDependencies) {
  const clients = createSigner(key, 'client')
  const codes = createSigner(key, 'code')
  const refreshes = createSigner(key, 'refresh')
  /** Codes and refresh tokens that have been used. */
  const spent = new Set<string>()

  function readRequest(query: URLSearchParams) {
    const clientId = query.get('client_id') ?? ''
    const client = clients.read<Client>(clientId)
    const redirectUri = query.get('redirect_uri') ?? ''
    const challenge = query.get('code_challenge') ?? ''
    const isProven = query.get('code_challenge_method') === 'S256' && challenge !== ''
    // The address must equal a registered one exactly. Null makes `authorize` answer with an error
    // of its own instead of redirecting, since the address may not be a registered one.
    if (!client?.redirectUris.includes(redirectUri) || !isProven) return null
    const asked = (query.get('scope') ?? 'shop:read').split(' ')
    const scopes = scopesIn(query.get('scope') ?? 'shop:read')
    // Comparing lengths catches words that `scopesIn` dropped: `shop:read other` asks for two and
    // yields one, so it is not allowed. The client must also have registered each scope.
    const isAllowed = asked.length === scopes.length && scopes.every((scope) => client.scopes.includes(scope))
    return { clientId, redirectUri, challenge, scopes, isAllowed, state: query.get('state') ?? '' }
  }

  /** Whoever is signed in on this browser; otherwise the sample's members can be chosen, as on its sign-in page. */
  function accountsFor(request: IncomingMessage) {
    // The consent page and the check of its answer both use this list, so an account that was not
    // offered cannot be picked. Without a session, a member with two shops gets two entries.
    const session = sessions.of(request)
    const all = MEMBERS.flatMap(({ id, shopIds }) => shopIds.map((shopId) => ({ memberId: id, shopId })))
    return session ? [{ memberId: session.memberId, shopId: session.shopId }] : all
  }

  function consentPage(request: IncomingMessage, query: URLSearchParams, scopes: Scope[]) {
    // The form sends the whole request again, because `authorize` keeps nothing between showing
    // the page and receiving the answer. Names and values come from the address and are escaped
    // before they enter the page.
    const hidden = [...query].map(
      ([name, value]) => `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`,
    )
    const buttons = accountsFor(request).map(({ memberId, shopId }) => {
      const { name } = shops.member(memberId)!
      const shop = shops.open(memberId, shopId)!.shop.koreanName
      return `<button name="account" value="${memberId} ${shopId}">${name} · ${shop}에 연결</button>`
    })
    const rights = scopes.map((scope) => `<dt>${SCOPE_NAMES[scope]}</dt><dd>${scope}</dd>`)
    return htmlPage({
      brand: '렌필드',
      stylesheet: '/assets/provider/provider.css',
      title: '렌필드 연결',
      content: `<h1>렌필드 데스크톱을 연결할까요?</h1><dl>${rights.join('')}</dl>
<form method="post" action="/oauth/authorize">${hidden.join('')}${buttons.join('')}
<button name="account" value="" class="plain">취소</button></form>`,
    })
  }

  const leave = (response: ServerResponse, redirectUri: string, answer: Record<string, string>) =>
    redirect(response, `${redirectUri}?${new URLSearchParams(answer)}`)

  const fail = (response: ServerResponse, error: string) => sendJson(response, 400, { error })

  function sendTokens(response: ServerResponse, { clientId, memberId, shopId, scopes }: Grant) {
    // A new id for each exchange lets the next refresh token work after the old one is spent.
    // Fields are picked by name so that the redirect address, challenge and time limit of a code
    // do not end up in it.
    const grant: Grant = { id: randomUUID(), clientId, memberId, shopId, scopes }
    sendJson(response, 200, { ...access.issue(grant), refresh_token: refreshes.write(grant) })
  }

  const metadata = (_request: IncomingMessage, response: ServerResponse) =>
    sendJson(response, 200, {
      issuer: origin(),
      authorization_endpoint: `${origin()}/oauth/authorize`,
      token_endpoint: `${origin()}/oauth/token`,
      registration_endpoint: `${origin()}/oauth/register`,
      scopes_supported: SCOPES,
      response_types_supported: ['code'],
      grant_types_supported: ['authorization_code', 'refresh_token'],
      code_challenge_methods_supported: ['S256'],
      token_endpoint_auth_methods_supported: ['none'],
    })

  async function authorize(request: IncomingMessage, response: ServerResponse, url: URL) {
    const isAnswer = request.method === 'POST'
    const query = isAnswer ? new URLSearchParams(await readBody(request)) : url.searchParams
    const asked = readRequest(query)
    // This check stays ahead of the redirects; after it, errors go back to the program together
    // with its `state`.
    if (!asked) throw new HttpError(400, 'invalid_request', '연결 요청이 올바르지 않아요.')
    const { state, redirectUri, isAllowed, ...grant } = asked
    if (!isAllowed) return leave(response, redirectUri, { error: 'invalid_scope', state })
    if (!isAnswer) {
      response.writeHead(200, PAGE_HEADERS)
      return response.end(consentPage(request, query, asked.scopes))
    }
    // Must join the two ids just as the button does. The cancel button matches no account and ends
    // in `access_denied`.
    const account = accountsFor(request).find((entry) => `${entry.memberId} ${entry.shopId}` === query.get('account'))
    if (!account) return leave(response, redirectUri, { error: 'access_denied', state })
    const code: Code = { id: randomUUID(), ...grant, ...account, redirectUri, until: now() + CODE_LIFE_MS }
    leave(response, redirectUri, { code: codes.write(code), state })
  }

  /** Takes a code or refresh token out of use. */
  function spend<Value extends Grant>(grant: Value | null, clientId: string | null): Value | null {
    // Another client's attempt does not use up the grant. There is no `await` between looking and
    // adding, so of two requests with the same code in this process just one gets through.
    if (!grant || grant.clientId !== clientId || spent.has(grant.id)) return null
    spent.add(grant.id)
    return grant
  }

  async function token(request: IncomingMessage, response: ServerResponse) {
    const form = new URLSearchParams(await readBody(request))
    const clientId = form.get('client_id')
    if (form.get('grant_type') === 'refresh_token') {
      const grant = spend(refreshes.read<Grant>(form.get('refresh_token') ?? ''), clientId)
      return grant ? sendTokens(response, grant) : fail(response, 'invalid_grant')
    }
    if (form.get('grant_type') !== 'authorization_code') return fail(response, 'unsupported_grant_type')
    // Spent before the checks below, so a wrong verifier or redirect address uses the code up too.
    const code = spend(codes.read<Code>(form.get('code') ?? ''), clientId)
    // The S256 method: the hash of the verifier must equal the challenge sent at the start, which
    // ties the code to the program that asked for it.
    const proof = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url')
    const isRight =
      code && code.until > now() && code.redirectUri === form.get('redirect_uri') && code.challenge === proof
    return isRight ? sendTokens(response, code) : fail(response, 'invalid_grant')
  }

  return {
    routes: {
      'GET /.well-known/oauth-authorization-server': metadata,
      'GET /.well-known/oauth-authorization-server/mcp': metadata,
      'GET /oauth/authorize': authorize,
      'POST /oauth/authorize': authorize,
      'POST /oauth/token': token,

      async 'POST /oauth/register'(request: IncomingMessage, response: ServerResponse) {
        const { redirect_uris: redirectUris, scope } = await readJson(request)
        // `every` is true for an empty list, so the length needs its own check.
        if (!Array.isArray(redirectUris) || redirectUris.length === 0 || !redirectUris.every(isLoopback)) {
          return fail(response, 'invalid_redirect_uri')
        }
        // Without a scope the client may later ask for reading alone. This record becomes the
        // client id, so the limits that `readRequest` applies are set here.
        const client: Client = { redirectUris, scopes: scope === undefined ? ['shop:read'] : scopesIn(scope) }
        sendJson(response, 201, { client_id: clients.write(client), redirect_uris: redirectUris, scope })
      },
    },
  }
}
