import { lookup as lookupName } from 'node:dns'
import type { IncomingMessage, RequestOptions } from 'node:http'
import type { LookupFunction } from 'node:net'
import { openRequest } from '../base/system-network.js'
import { isPrivateHost, LOCAL_SHOP_ALIAS } from '../shared/media-rules.js'
import { LOCAL_NETWORK, refusal } from './refusal.js'

const MAX_REDIRECTS = 4

/** Finds where a name leads, leaving out this computer and its local network: a public name may point there, too. */
export const lookupOutside: LookupFunction = (name, options, callback) =>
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

function placeOf(url: URL, shopOrigin?: string) {
  const isLocal = shopOrigin && url.origin === LOCAL_SHOP_ALIAS && isPrivateHost(new URL(shopOrigin).hostname)
  return isLocal ? new URL(shopOrigin + url.pathname + url.search) : url
}

export interface OpenAddressOptions {
  /** The shop's own server may stand in the local network. No other one leads there. */
  shopOrigin?: string
  lookup?: LookupFunction
  /** Until the first piece of the file, redirects included, and between two pieces. */
  longestWaitMs?: number
}

/**
 * Asks a web server for a file as nobody in particular: without cookies, login or the page that it is for. Redirects are
 * followed only as far as they stay outside.
 */
export async function openAddress(
  address: string,
  { shopOrigin, lookup = lookupOutside, longestWaitMs = 15_000 }: OpenAddressOptions = {},
): Promise<IncomingMessage> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), longestWaitMs)
  const options = {
    signal: stop.signal,
    agent: false,
    // An address may carry a login.
    auth: undefined,
    // Some servers refuse whoever doesn't say a name.
    headers: { accept: '*/*', 'accept-encoding': 'identity', 'user-agent': 'Mozilla/5.0 (compatible; Wrenfield)' },
  }
  try {
    let url = placeOf(new URL(address), shopOrigin)
    // A redirect from elsewhere doesn't lead there either.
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
