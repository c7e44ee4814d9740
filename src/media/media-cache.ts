import { createHash, randomUUID } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { renameFile } from '../base/rename-file.js'
import { MAX_MEDIA_BYTES, maxBytesFor, SNIFF_BYTES, sniffMediaType } from '../shared/media-rules.js'
import { messageOf } from '../shared/message-of.js'
import { type OpenAddressOptions, openAddress } from './open-address.js'
import { isRefusal, NOT_MEDIA, refusal, TOO_LARGE } from './refusal.js'

/** The same for every network failure, so that none reveals what exists in the local network. */
const FETCH_FAILED = '주소를 열지 못했어요.'

/** Passes a file's bytes through, and throws unless it is a medium and small enough. The server's type is ignored. */
async function* validateMedia(body: AsyncIterable<Buffer>) {
  let start = Buffer.alloc(0)
  let size = 0
  let limit = 0
  for await (const chunk of body) {
    size += chunk.length
    let next = chunk
    if (!limit) {
      start = Buffer.concat([start, chunk])
      if (start.length < SNIFF_BYTES) continue
      const type = sniffMediaType(start)
      if (!type) throw refusal(502, NOT_MEDIA)
      limit = maxBytesFor(type)
      next = start
    }
    if (size > limit) throw refusal(502, TOO_LARGE)
    yield next
  }
  if (!limit) throw refusal(502, size ? NOT_MEDIA : FETCH_FAILED)
}

/** Caches downloads from the web: each address once, in a file that is either complete or missing. */
export function createMediaCache(folder: string, options?: OpenAddressOptions) {
  const running = new Map<string, Promise<string>>()

  async function save(response: IncomingMessage, file: string) {
    if (Number(response.headers['content-length']) > MAX_MEDIA_BYTES) {
      response.destroy()
      throw refusal(502, TOO_LARGE)
    }
    const part = `${file}.${randomUUID()}.part`
    let closed: Promise<void> | undefined
    try {
      await mkdir(folder, { recursive: true })
      const output = createWriteStream(part, { mode: 0o600 })
      closed = new Promise((resolve) => output.once('close', resolve))
      await pipeline(response, validateMedia, output).finally(() => output.destroy())
      renameFile(part, file)
    } catch (error) {
      // An early failure can come before the file has been created.
      await closed
      await rm(part, { force: true })
      throw error
    }
  }

  async function download(address: string, file: string) {
    try {
      await save(await openAddress(address, options), file)
      return file
    } catch (error) {
      if (isRefusal(error)) throw error
      console.warn('[media] 내려받지 못했어요:', (error as NodeJS.ErrnoException).code ?? messageOf(error))
      throw refusal(502, FETCH_FAILED)
    }
  }

  const placeOf = (address: string) => join(folder, createHash('sha256').update(address).digest('hex'))

  return {
    has: (address: string) => existsSync(placeOf(address)),
    /** The file with the content of a web address. Concurrent callers share one download. */
    async fileOf(address: string): Promise<string> {
      const file = placeOf(address)
      if (existsSync(file)) return file
      const started = running.get(address) ?? download(address, file).finally(() => running.delete(address))
      running.set(address, started)
      return started
    },
  }
}
