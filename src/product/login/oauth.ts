/*
 * Gets, checks and renews a login at an OAuth server. `authorize` finds the endpoints, opens the
 * local callback, registers a client for its address, sends the user to the login page and trades
 * the returned code for tokens; saving the result is left to its caller. `ensureFreshToken` later
 * loads the stored bundle and returns it while it is good, or renews it through `refresh` and
 * saves it. Both ways end in `pack`, which refuses a token that lacks a requested scope.
 */
import { createHash, randomBytes } from 'node:crypto'
import { messageOf } from '../../shared/message-of.js'
import { isRecord, nonEmptyOr, textOr } from '../../shared/read-value.js'
import { isSafeForSecrets, isWebAddress } from '../../shared/web-rules.js'
import { openCallback } from './oauth-callback.js'
import type { TokenStore } from './oauth-token-store.js'

/** Stored logins with another scope policy are invalid: the user has to connect again. */
export const MCP_SCOPE_POLICY = 'all-supported-v1'
/**
 * A login with this much time left or less is renewed, so a bundle returned without renewal has
 * more than a minute to go.
 */
const RESERVE_MS = 60_000
/**
 * The limit for a single request, including the reading of its body, not for the whole login.
 */
const REQUEST_MS = 15_000

/** A login at the shop's server, as it is stored. */
export interface OAuthBundle {
  accessToken: string
  /**
   * Null when the server sent none; the user then has to connect again once the access token runs
   * out.
   */
  refreshToken: string | null
  /**
   * Milliseconds since 1970, by this computer's clock.
   */
  expiresAt: number
  clientId: string
  /**
   * Kept so that a refresh needs no new discovery.
   */
  tokenEndpoint: string
  scope: string
  /**
   * What was asked for at the login. `scope` holds what was granted, separated by spaces, and must
   * cover this list.
   */
  expectedScopes: string[]
  scopePolicy: string
}

interface ServerMetadata {
  authorization_endpoint: string
  token_endpoint: string
  registration_endpoint: string
  scopes_supported?: unknown
}

type ScopeFilter = (scope: string) => boolean

const UNREADABLE = '렌필드 서버의 답을 읽지 못했어요. 인터넷 연결을 확인하고 다시 시도해 주세요.'

/** A field that the login can't go on without. */
function requiredText(reply: Record<string, unknown>, name: string) {
  const value = nonEmptyOr(reply[name], null)
  if (value === null) throw new Error(UNREADABLE)
  return value
}

/**
 * An abort by the caller is rethrown with its own reason, while a request that runs out of time is
 * reported like a failed connection or an unreadable answer.
 */
async function request(url: string, init: RequestInit = {}, signal?: AbortSignal): Promise<Record<string, unknown>> {
  const limits = [AbortSignal.timeout(REQUEST_MS), signal].filter((entry) => entry !== undefined)
  const response = await fetch(url, { ...init, signal: AbortSignal.any(limits) }).catch((cause) => {
    signal?.throwIfAborted()
    throw new Error('렌필드 서버에 연결하지 못했어요. 인터넷 연결을 확인해 주세요.', { cause })
  })
  if (!response.ok) throw new Error(`${url} → HTTP ${response.status}: ${(await response.text()).slice(0, 300)}`)
  const reply: unknown = await response.json().catch((cause) => {
    signal?.throwIfAborted()
    throw new Error(UNREADABLE, { cause })
  })
  // `null` or a list is valid JSON too, but has no fields to read.
  if (!isRecord(reply)) throw new Error(UNREADABLE)
  return reply
}

/** What is posted is secret, and only the address itself was checked: no redirect is followed. */
const post = (url: string, init: RequestInit, signal?: AbortSignal) =>
  request(url, { ...init, method: 'POST', redirect: 'error' }, signal)

const postForm = (url: string, fields: Record<string, string>) => post(url, { body: new URLSearchParams(fields) })

async function discover(mcpUrl: string, signal?: AbortSignal): Promise<ServerMetadata> {
  const { origin, pathname } = new URL(mcpUrl)
  const base = `${origin}/.well-known/oauth-authorization-server`
  // The address with the path comes first: `/mcp` gives
  // `/.well-known/oauth-authorization-server/mcp`. If that fails in any way, also with a page that
  // is not JSON, the address without the path is tried.
  const reply = await request(`${base}${pathname}`, {}, signal).catch(() => request(base, {}, signal))
  const metadata = {
    authorization_endpoint: requiredText(reply, 'authorization_endpoint'),
    token_endpoint: requiredText(reply, 'token_endpoint'),
    registration_endpoint: requiredText(reply, 'registration_endpoint'),
    scopes_supported: reply.scopes_supported,
  }
  // The app itself posts to these two, and the token endpoint receives the code, the verifier and
  // the refresh token. The authorization address is only opened in the browser and has its own
  // check below.
  if (![metadata.token_endpoint, metadata.registration_endpoint].every(isSafeForSecrets)) {
    throw new Error('렌필드 서버가 안전하지 않은 주소를 알려 줘서 연결하지 않았어요.')
  }
  if (!isWebAddress(metadata.authorization_endpoint)) throw new Error('렌필드 로그인 주소가 올바르지 않아요.')
  return metadata
}

export const getRequestedScopes = (
  { scopes_supported: supported }: Pick<ServerMetadata, 'scopes_supported'>,
  scopeFilter: ScopeFilter = () => true,
): string[] =>
  Array.isArray(supported)
    ? supported.filter((scope) => typeof scope === 'string').filter((scope) => scopeFilter(scope))
    : []

/** Whether the login has all requested scopes. */
function holdsScopes(scope: unknown, expected: unknown) {
  // An empty list has to fail here, because `every` would accept it for any token.
  if (typeof scope !== 'string' || !Array.isArray(expected) || expected.length === 0) return false
  const granted = scope.split(/\s+/)
  return expected.every((entry) => granted.includes(entry))
}

type Terms = Pick<OAuthBundle, 'clientId' | 'tokenEndpoint' | 'expectedScopes' | 'scopePolicy'> & { scope?: string }

/**
 * A reply may leave out its scope. On a refresh the earlier scope then still counts; a first login
 * has no earlier one, so it is refused.
 */
function pack(reply: Record<string, unknown>, { scope: earlierScope, ...terms }: Terms): OAuthBundle {
  const scope = textOr(reply.scope, earlierScope)
  if (!holdsScopes(scope, terms.expectedScopes)) {
    throw new Error('렌필드 OAuth token에 요청한 전체 scope가 없습니다.')
  }
  // An `expires_in` that is missing, zero or not a number counts as 3600 seconds.
  return {
    accessToken: requiredText(reply, 'access_token'),
    refreshToken: nonEmptyOr(reply.refresh_token, null),
    expiresAt: Date.now() + (Number(reply.expires_in) || 3600) * 1000,
    clientId: terms.clientId,
    tokenEndpoint: terms.tokenEndpoint,
    scope: scope!,
    expectedScopes: [...terms.expectedScopes],
    scopePolicy: terms.scopePolicy,
  }
}

const secret = (bytes: number) => randomBytes(bytes).toString('base64url')

/** Connects to the shop's server: the user agrees on its own page, which redirects to a loopback address. */
export async function authorize(
  mcpUrl: string,
  openBrowser: (url: string) => unknown,
  scopeFilter?: ScopeFilter,
  signal?: AbortSignal,
): Promise<OAuthBundle> {
  // Comes before the callback is opened, so a failure here leaves nothing to close.
  const metadata = await discover(mcpUrl, signal)
  // The state ties the redirect to this login. The verifier stays in the app until the code is
  // exchanged; 32 bytes give 43 characters, the least that PKCE allows.
  const [state, verifier] = [secret(16), secret(32)]
  const callback = await openCallback(state, signal)
  try {
    const { redirectUri } = callback
    const scopes = getRequestedScopes(metadata, scopeFilter)
    const scope: { scope?: string } = scopes.length > 0 ? { scope: scopes.join(' ') } : {}
    // The redirect address contains the callback's port, so the client is registered after the
    // callback has opened, and anew for each login. It gets no client secret; the verifier proves
    // instead that the code is redeemed by the one who asked.
    const registration = {
      client_name: '렌필드 데스크톱',
      redirect_uris: [redirectUri],
      grant_types: ['authorization_code', 'refresh_token'],
      token_endpoint_auth_method: 'none',
      ...scope,
    }
    const client = await post(
      metadata.registration_endpoint,
      { headers: { 'content-type': 'application/json' }, body: JSON.stringify(registration) },
      signal,
    )
    const clientId = requiredText(client, 'client_id')
    const url = new URL(metadata.authorization_endpoint)
    const query = {
      ...scope,
      response_type: 'code',
      client_id: clientId,
      redirect_uri: redirectUri,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      state,
    }
    // Parameters that the server's address already has are kept, unless they have one of these
    // names.
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)

    // The async wrapper turns an exception from the opener into a rejection, which ends the race
    // below at once. An opener that succeeds only leads back to waiting for the code.
    const opened = (async () => openBrowser(url.href))()
    // The redirect may arrive while the page is still being opened.
    const code = await Promise.race([callback.code, opened.then(() => callback.code)])
    // The redirect address must be the one sent to the login page, and the server compares the
    // verifier with the challenge from there.
    const reply = await postForm(metadata.token_endpoint, {
      grant_type: 'authorization_code',
      code,
      redirect_uri: redirectUri,
      client_id: clientId,
      code_verifier: verifier,
    })
    const tokenEndpoint = metadata.token_endpoint
    return pack(reply, { clientId, tokenEndpoint, expectedScopes: scopes, scopePolicy: MCP_SCOPE_POLICY })
  } finally {
    callback.close()
  }
}

/**
 * The old bundle supplies the terms, so the client, the endpoint, the expected scopes and the
 * policy carry over. The caller checks beforehand that there is a refresh token.
 */
export async function refresh(bundle: OAuthBundle): Promise<OAuthBundle> {
  const { tokenEndpoint, refreshToken, clientId } = bundle
  const fields = { grant_type: 'refresh_token', refresh_token: refreshToken ?? '', client_id: clientId }
  return pack(await postForm(tokenEndpoint, fields), bundle)
}

/**
 * Returns the stored login, refreshed when it is about to expire; null when the user has to connect again. A refresh
 * token works once, so concurrent callers must share one run.
 */
export async function ensureFreshToken(store: TokenStore): Promise<OAuthBundle | null> {
  const bundle = store.load()
  // An empty store ends here too, since its policy reads as undefined.
  if (bundle?.scopePolicy !== MCP_SCOPE_POLICY || !holdsScopes(bundle.scope, bundle.expectedScopes)) return null
  if (Date.now() < bundle.expiresAt - RESERVE_MS) return bundle
  if (!bundle.refreshToken) return null
  try {
    const renewed = await refresh(bundle)
    // The user has disconnected or connected again meanwhile, which takes precedence.
    const present = store.load()
    // Compares objects, not contents: the store hands out the same object until a login is saved
    // or cleared, or the file changes.
    if (present !== bundle) return present
    store.save(renewed)
    return renewed
  } catch (error) {
    // The stored login is not cleared, so after a lost connection the next call can try it again.
    console.warn('[oauth] 로그인을 이어 가지 못했어요:', messageOf(error))
    return null
  }
}
