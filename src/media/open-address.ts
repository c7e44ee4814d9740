import { lookup as lookupName } from 'node:dns'
import type { IncomingMessage, RequestOptions } from 'node:http'
import type { LookupFunction } from 'node:net'
import { openRequest } from '../base/system-network.js'
import { isPrivateHost, LOCAL_SHOP_ALIAS } from '../shared/media-rules.js'
import { LOCAL_NETWORK, refusal } from './refusal.js'

const MAX_REDIRECTS = 4

/** Resolves a name without addresses of this computer or its local network: a public name may point there, too. */
export const lookupPublic: LookupFunction = (name, options, callback) =>
  lookupName(name, { ...options, all: true }, (error, addresses = []) => {
    const outside = addresses.filter(({ address }) => !isPrivateHost(address))
    const [first] = outside
    if (error || !first) callback(error ?? new Error('the name leads nowhere outside'), '')
    else if (options.all) callback(null, outside)
    else callback(null, first.address, first.family)
  })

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
  lookup?: LookupFunction
  /** Until the first chunk of the file, redirects included, and between two chunks. */
  longestWaitMs?: number
}

/**
 * Requests a file from a web server anonymously: without cookies, login or referrer. Redirects into the local network
 * are not followed.
 */
export async function openAddress(
  address: string,
  { shopOrigin, lookup = lookupPublic, longestWaitMs = 15_000 }: OpenAddressOptions = {},
): Promise<IncomingMessage> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), longestWaitMs)
  const options = {
    signal: stop.signal,
    agent: false,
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
      const response = await request(url, isShop ? options : { ...options, lookup })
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
