/*
 * Serves one page and its assets over HTTP, takes file uploads, and upgrades one path to a
 * WebSocket. Plain requests and upgrades both go through the same check of host, origin and key,
 * which yields the path after the key or null; routing works on that path alone. Uploads land in a
 * fresh folder each, and the reply tells the page where. Closing runs in a fixed order: sockets
 * first, then the HTTP server, then the temporary folder.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { basename, extname, join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type WebSocket, WebSocketServer } from 'ws'
import { childProcesses } from '../../../base/child-processes.js'
import { isSameSecret, listenOnLoopback } from '../../../base/loopback.js'

/**
 * Other extensions go out as application/octet-stream. Since nosniff is set, a browser won't run
 * such a file as a script or apply it as a style sheet, so a new kind of asset needs an entry
 * here.
 */
const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
  '.png': 'image/png',
}

const BLANK_PAGE = '<!doctype html><html lang="ko"><meta charset="utf-8"><title>clipboard</title></html>'

export interface WindowServer {
  /** The address of the page, with the secret key that grants access. */
  readonly url: string
  /** An empty file that stands for dragged files until their upload. */
  readonly placeholder: string
  close(): Promise<void>
}

/**
 * Serves the live window's page on loopback, receives uploads of dropped or pasted files, and accepts the WebSocket.
 * The key is in the path, so that it is sent to no other server and needs no cookie.
 */
export async function createWindowServer(
  onSocket: (socket: WebSocket) => void,
  { built, filesFolder }: { built: string; filesFolder?: string },
): Promise<WindowServer> {
  const key = randomBytes(24).toString('base64url')
  const temporary = childProcesses.makeTemporaryFolder('wrenfield-window-')
  const roots = {
    page: join(built, 'shell/chromium/live-window/page'),
    theme: join(built, 'renderer/theme'),
    icons: join(built, 'renderer/icons'),
  }

  /** The path after the key; null for a request that isn't allowed. */
  const allowedPath = (request: IncomingMessage): string | null => {
    const { host, origin } = request.headers
    // A foreign site whose name resolves to this machine still sends its own name as the host, so
    // only the two loopback spellings with the right port pass.
    if (host !== `127.0.0.1:${port}` && host !== `localhost:${port}`) return null
    // Plain navigations carry no origin. One that is present must match the very host of this
    // request, so a page opened under localhost can't call 127.0.0.1.
    if (origin !== undefined && origin !== `http://${host}`) return null
    if (!URL.canParse(request.url ?? '/', 'http://127.0.0.1')) return null
    const { pathname } = new URL(request.url ?? '/', 'http://127.0.0.1')
    if (!isSameSecret(pathname.split('/')[1] ?? '', key)) return null
    // Drops the key and the slashes on both sides of it: 24 random bytes make 32 characters, so
    // `/<key>/files` is cut at 34 and leaves `files`.
    return pathname.slice(key.length + 2)
  }

  const sendFile = async (path: string, response: ServerResponse) => {
    // `theme/a.css` gives the folder `theme` and the name `a.css`. A path without such a prefix is
    // looked up whole under `page`.
    const [, folder, name] = /^(theme|icons)\/(.+)$/.exec(path) ?? [path, 'page', path || 'index.html']
    const root = roots[folder as keyof typeof roots]
    const file = resolve(root, decodeURIComponent(name as string))
    // The check comes after decoding and resolving, so an encoded `..` is caught too. The
    // separator keeps out a sibling folder whose name merely starts like the root's.
    if (!file.startsWith(root + sep) || !(await stat(file).catch(() => null))?.isFile()) return refuse(response, 404)
    response.writeHead(200, { 'content-type': CONTENT_TYPES[extname(file)] ?? 'application/octet-stream' })
    await pipeline(createReadStream(file), response)
  }

  const receiveFile = async (request: IncomingMessage, response: ServerResponse) => {
    const wanted = new URL(request.url ?? '/', 'http://127.0.0.1').searchParams.get('name') ?? ''
    // Separators become underscores, so `a/b.txt` is stored as `a_b.txt`. Cutting from the front
    // keeps the extension of a long name.
    const name = basename(wanted.replace(/[\\/\0]/g, '_')).slice(-120)
    // A folder of its own, since the page shows the file's name.
    const folder = join(filesFolder ?? temporary.path, randomUUID())
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const path = join(folder, name === '' || name === '.' || name === '..' ? '파일' : name)
    await pipeline(request, createWriteStream(path, { mode: 0o600 }))
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ path }))
  }

  const refuse = (response: ServerResponse, status: number) => {
    response.writeHead(status).end()
  }

  const server = createServer((request, response) => {
    const path = allowedPath(request)
    if (path === null) return refuse(response, 403)
    response.setHeader('cache-control', 'no-store')
    response.setHeader('referrer-policy', 'no-referrer')
    response.setHeader('x-content-type-options', 'nosniff')
    response.setHeader(
      'content-security-policy',
      `default-src 'none'; script-src 'self'; style-src 'self'; font-src 'self'; img-src 'self' blob: data:; connect-src 'self' ws://${request.headers.host}; base-uri 'none'; form-action 'none'; frame-ancestors 'none'`,
    )
    const answer = async () => {
      if (request.method === 'POST' && path === 'files') return receiveFile(request, response)
      if (request.method !== 'GET') return refuse(response, 405)
      if (path === 'clipboard') return void response.writeHead(200, { 'content-type': 'text/html' }).end(BLANK_PAGE)
      return sendFile(path, response)
    }
    answer().catch((error: Error) => {
      console.warn(`[live-window] ${request.method} ${path}: ${error.message}`)
      // Once the headers are out the status can't change; cutting the connection lets the client
      // notice that the body is incomplete.
      if (response.headersSent) response.destroy()
      else refuse(response, 500)
    })
  })

  // With `noServer`, the upgrade handler below decides first, so no handshake happens without the
  // key. A message above 32 MiB makes ws close that connection.
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 32 * 1024 * 1024 })
  server.on('upgrade', (request, socket, head) => {
    // Any local program may connect here and disconnect early.
    socket.on('error', () => {})
    if (allowedPath(request) !== 'line') return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    sockets.handleUpgrade(request, socket, head, onSocket)
  })

  const placeholder = join(temporary.path, '파일')
  await pipeline([''], createWriteStream(placeholder))
  // The handlers above read `port` only when a request arrives, which is why it can be assigned
  // this late.
  const port = await listenOnLoopback(server)

  let closed: Promise<void> | undefined
  return {
    url: `http://127.0.0.1:${port}/${key}/`,
    placeholder,
    close() {
      // Repeated calls share the first call's promise, so the shutdown runs once.
      closed ??= (async () => {
        // A client that doesn't answer the close frame must not delay the quit.
        const timer = setTimeout(() => {
          for (const socket of sockets.clients) socket.terminate()
        }, 500)
        await Promise.all(
          [...sockets.clients].map((socket) => {
            // Listens before closing, so the event can't be missed. It also fires after the
            // timer's terminate, which ends the wait for a silent client.
            const gone = new Promise((done) => socket.once('close', done))
            socket.close(1001)
            return gone
          }),
        )
        clearTimeout(timer)
        // Stops new connections first, then cuts the idle and active HTTP ones, which `close`
        // would otherwise wait for.
        const stopped = new Promise((done) => server.close(done))
        server.closeAllConnections()
        await stopped
        temporary.remove()
      })()
      return closed
    },
  }
}
