import type { IncomingMessage, RequestOptions } from 'node:http'
import type { LookupFunction } from 'node:net'
import { openRequest } from '../base/system-network.js'
import { isPrivateHost, LOCAL_SHOP_ALIAS } from '../shared/media-rules.js'
import { LOCAL_NETWORK, refusal } from './refusal.js'

const HEADER_TIMEOUT_MS = 15_000
const MAX_REDIRECTS = 4

async function request(url: URL, options: RequestOptions) {
  const sent = await openRequest(url, options)
  return new Promise<IncomingMessage>((resolve, reject) => sent.on('response', resolve).on('error', reject).end())
}

function resolveShopAlias(url: URL, shopOrigin?: string) {
  const isLocal = shopOrigin && url.origin === LOCAL_SHOP_ALIAS && isPrivateHost(new URL(shopOrigin).hostname)
  return isLocal ? new URL(shopOrigin + url.pathname + url.search) : url
}

export interface OpenAddressOptions {
  /** The shop's own server may be in the local network. No other address may. */
  shopOrigin?: string
  /** Resolves names; the system's own by default. */
  lookup?: LookupFunction
  /** Until the first chunk of the file, redirects included, and between two chunks. */
  longestWaitMs?: number
}

/**
 * Requests a file from a web server anonymously: without cookies, login or referrer. An address in the local network is
 * refused, also after a redirect; a name may lead there, as that of an office's own server does.
 */
export async function openAddress(
  address: string,
  { shopOrigin, lookup, longestWaitMs = HEADER_TIMEOUT_MS }: OpenAddressOptions = {},
): Promise<IncomingMessage> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), longestWaitMs)
  const options = {
    signal: stop.signal,
    agent: false,
    lookup,
    // An address may contain a login.
    auth: undefined,
    // Some servers refuse requests without a user agent.
    headers: { accept: '*/*', 'accept-encoding': 'identity', 'user-agent': 'Mozilla/5.0 (compatible; Wrenfield)' },
  }
  try {
    let url = resolveShopAlias(new URL(address), shopOrigin)
    // A redirect from another server must not reach the shop's server in the local network either.
    let isShop = true
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      if (!/^https?:$/.test(url.protocol)) throw new Error('a redirect left the web')
      isShop &&= url.origin === shopOrigin
      if (isPrivateHost(url.hostname) && !isShop) throw refusal(502, LOCAL_NETWORK)
      const response = await request(url, options)
      const { statusCode = 0, headers } = response
      if (statusCode >= 200 && statusCode < 300) {
        response.setTimeout(longestWaitMs, () => response.destroy(new Error('the server stopped sending')))
        return response
      }
      response.destroy()
      if (statusCode < 300 || statusCode > 399 || !headers.location) throw new Error(`status ${statusCode}`)
      url = new URL(headers.location, url)
    }
    throw new Error('too many redirects')
  } finally {
    clearTimeout(timer)
  }
}
