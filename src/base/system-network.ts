import http, { type ClientRequest, type RequestOptions } from 'node:http'
import https from 'node:https'
import { isIP, type Socket } from 'node:net'
import tls from 'node:tls'
import { messageOf } from '../shared/message-of.js'

/** The proxies for an address in the format of a proxy script: "PROXY host:8080; DIRECT". */
export type ResolveProxy = (url: string) => Promise<string>

/** Newer versions of Node have these. */
interface CertificateStore {
  getCACertificates?(kind: 'default' | 'system'): string[]
  setDefaultCACertificates?(certificates: string[]): void
}

const LOOPBACK = /^(localhost|.*\.localhost|127(\.\d+){3}|\[::1\])$/

let resolveProxy: ResolveProxy | null = null
let trustsSystem = false

/** Makes Node's requests of this process follow the system's proxy and trust its certificates, as the pages do. */
export function useSystemNetwork(resolve: ResolveProxy) {
  resolveProxy = resolve
}

function trustSystemCertificates() {
  if (trustsSystem) return
  trustsSystem = true
  const { getCACertificates: read, setDefaultCACertificates: write } = tls as CertificateStore
  try {
    if (read && write) write([...read('default'), ...read('system')])
  } catch (error) {
    console.warn('[network] 시스템 인증서를 읽지 못했어요:', messageOf(error))
  }
}

/** The system's proxies for an address. Loopback never has one. */
export async function proxyRulesFor(url: URL): Promise<string> {
  if (!resolveProxy || !/^https?:$/.test(url.protocol) || LOOPBACK.test(url.hostname)) return 'DIRECT'
  // Here and not at start: reading the system's store takes a while.
  trustSystemCertificates()
  return resolveProxy(url.href).catch(() => 'DIRECT')
}

/** The first proxy that speaks HTTP; null for a direct connection. */
export async function proxyFor(url: URL): Promise<URL | null> {
  for (const rule of (await proxyRulesFor(url)).split(';')) {
    const [kind, place] = rule.trim().split(/\s+/)
    if (kind === 'DIRECT') break
    if (kind === 'PROXY' || kind === 'HTTPS') return new URL(`${kind === 'PROXY' ? 'http' : 'https'}://${place}`)
  }
  return null
}

const clientOf = ({ protocol }: URL) => (protocol === 'https:' ? https : http)

function openTunnel(proxy: URL, url: URL, signal?: AbortSignal) {
  const place = `${url.hostname}:${url.port || 443}`
  return new Promise<Socket>((resolve, reject) => {
    // Whatever failed here, the server has not received the request.
    const fail = (reason: string) => reject(Object.assign(new Error(`proxy: ${reason}`), { code: 'EHOSTUNREACH' }))
    clientOf(proxy)
      .request(proxy, { method: 'CONNECT', path: place, headers: { host: place }, agent: false, signal })
      .on('connect', ({ statusCode }, socket) => {
        if (statusCode === 200) return resolve(socket)
        socket.destroy()
        fail(`status ${statusCode}`)
      })
      .on('error', (error) => (signal?.aborted ? reject(error) : fail(error.message)))
      .end()
  })
}

/** Node's `request`, through the system's proxy where there is one. The caller listens to it and ends it. */
export async function openRequest(url: URL, options: RequestOptions): Promise<ClientRequest> {
  const proxy = await proxyFor(url)
  if (!proxy) return clientOf(url).request(url, options)
  const { agent: _agent, ...rest } = options
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const headers = { ...rest.headers, host: url.host }
  if (url.protocol === 'http:') {
    return clientOf(proxy).request(proxy, {
      ...rest,
      headers,
      agent: false,
      path: url.origin + url.pathname + url.search,
    })
  }
  const socket = await openTunnel(proxy, url, options.signal)
  const createConnection = () => tls.connect({ socket, host, servername: isIP(host) ? undefined : host })
  return https.request(url, { ...rest, headers, createConnection })
}
