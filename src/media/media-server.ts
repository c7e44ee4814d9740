import { createReadStream, existsSync } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import { Readable } from 'node:stream'
import {
  canonicalUrl,
  fromMediaUrl,
  isPrivateHost,
  maxBytesFor,
  parseRange,
  SNIFF_BYTES,
  sniffMediaType,
} from '../shared/media-rules.js'
import { messageOf } from '../shared/message-of.js'
import { type Result, refuse } from '../shared/result.js'
import { localFile } from './local-file.js'
import { createMediaCache } from './media-cache.js'
import type { OpenAddressOptions } from './open-address.js'
import { isRefusal, LOCAL_NETWORK, NOT_MEDIA, refusal, TOO_LARGE } from './refusal.js'
import { saveName } from './save-name.js'
import type { UrlLedger } from './url-ledger.js'

const UNREADABLE = '주소를 읽지 못했어요.'
const MISSING = '파일이 없어요.'
const NOT_OPENABLE = '열 수 있는 주소가 아니에요.'
const isWebSource = (source: string) => /^https?:/i.test(source)

/** Without type sniffing: interpreted as a page, a file could run its script in the chat. */
const typed = (type: string) => ({ 'content-type': type, 'x-content-type-options': 'nosniff' })

/** The type of a file by its beginning; null also for an unreadable file, and for a pipe, whose read may never end. */
async function typeOf(path: string): Promise<string | null> {
  try {
    if (!(await stat(path)).isFile()) return null
    const file = await open(path)
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFF_BYTES))
      return sniffMediaType(buffer.subarray(0, bytesRead))
    } finally {
      await file.close()
    }
  } catch {
    return null
  }
}

async function fileResponse(path: string, rangeHeader: string | null): Promise<Response> {
  const stats = await stat(path).catch(() => {
    throw refusal(404, MISSING)
  })
  if (!stats.isFile()) throw refusal(404, '파일이 아니에요.')
  const type = await typeOf(path)
  if (!type) throw refusal(415, NOT_MEDIA)
  const { size } = stats
  if (size > maxBytesFor(type)) throw refusal(413, TOO_LARGE)
  const range = parseRange(rangeHeader, size)
  const { start, end } = range ?? { start: 0, end: size - 1 }
  const body = Readable.toWeb(createReadStream(path, { start, end })) as ReadableStream
  return new Response(body, {
    status: range ? 206 : 200,
    headers: {
      ...typed(type),
      'accept-ranges': 'bytes',
      'cache-control': 'no-store',
      'content-length': String(end - start + 1),
      ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
    },
  })
}

/**
 * Serves pictures, videos and sounds to the chat page: files of this computer, and from the web only addresses in the
 * ledger. The page itself sends no request to the web, so no server can identify the user.
 */
export function createMediaServer({
  cacheDir,
  ledger,
  web = {},
}: {
  cacheDir: string
  ledger: UrlLedger
  web?: OpenAddressOptions
}) {
  const cache = createMediaCache(cacheDir, web)

  /** The local file or cached download of a source. Throws a `Refusal`. */
  async function fileOf(source: string): Promise<string> {
    if (!isWebSource(source)) {
      const path = localFile(source)
      if (!path) throw refusal(400, '절대 경로가 아니에요.')
      return path
    }
    const address = canonicalUrl(source)
    if (!address) throw refusal(400, UNREADABLE)
    const { hostname, origin } = new URL(address)
    if (isPrivateHost(hostname) && origin !== web.shopOrigin) throw refusal(403, LOCAL_NETWORK)
    // What has been downloaded was allowed then, and showing it again asks no server.
    if (!ledger.has(address) && !cache.has(address)) throw refusal(403, '확인되지 않은 주소예요.')
    return cache.fileOf(address)
  }

  async function allowFile(source: string): Promise<Result<{ mime: string }>> {
    const path = localFile(source)
    if (!path) return refuse(NOT_OPENABLE)
    const mime = await typeOf(path)
    return mime ? { ok: true, mime } : refuse('파일을 열지 못했어요.')
  }

  async function allowAddress(source: string): Promise<Result<{ mime: string }>> {
    const address = canonicalUrl(source)
    if (!address) return refuse(NOT_OPENABLE)
    const mime = await typeOf(await cache.fileOf(address))
    if (!mime) return refuse(NOT_MEDIA)
    ledger.allow(address)
    return { ok: true, mime }
  }

  return {
    /** Answers a request for a media address. */
    async handle(request: Pick<Request, 'url' | 'headers'>): Promise<Response> {
      try {
        const source = fromMediaUrl(request.url)
        if (!source) throw refusal(400, UNREADABLE)
        return await fileResponse(await fileOf(source), request.headers.get('range'))
      } catch (error) {
        const message = messageOf(error)
        const [status, text] = isRefusal(error) ? [error.status, message] : [500, `미디어를 열지 못했어요: ${message}`]
        return new Response(text, { status, headers: typed('text/plain; charset=utf-8') })
      }
    },

    /** Opens a source because the user asked for it. */
    async allow(source: string): Promise<Result<{ mime: string }>> {
      try {
        return await (isWebSource(source) ? allowAddress(source) : allowFile(source))
      } catch (error) {
        return refuse(isRefusal(error) ? error.message : NOT_OPENABLE)
      }
    },

    /** The file to copy when the user saves a medium, and the name to propose: the source's. */
    async savable(source: string): Promise<Result<{ filename: string; name: string }>> {
      try {
        const filename = await fileOf(source)
        const mime = await typeOf(filename)
        if (!mime) return refuse(existsSync(filename) ? NOT_MEDIA : MISSING)
        return { ok: true, filename, name: saveName(source, mime) }
      } catch (error) {
        if (isRefusal(error)) return refuse(error.message)
        throw error
      }
    },
  }
}

export type MediaServer = ReturnType<typeof createMediaServer>
