import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'

/** What a stream of bytes must be. An empty digest matches nothing. */
export interface Expected {
  algorithm: 'sha256' | 'sha512'
  /** In hexadecimal unless `encoding` says otherwise. */
  digest: string
  encoding?: 'hex' | 'base64'
  /** The exact size, when it is known. */
  size?: number
  /** The transfer is aborted beyond this; `size` by default. */
  maxBytes?: number
}

export interface DownloadOptions {
  /** null where the publisher provides no digest: for data only, never for a program. */
  expected: Expected | null
  /** Unpacks while writing to the disk; the unpacked bytes are verified too. */
  unpack?: { stream: Transform; expected: Expected }
  mode?: number
  signal?: AbortSignal
  /** The bytes received so far. */
  onProgress?(received: number): void
  /** The download fails when no byte arrives for this long. */
  idleMs?: number
  fetch?: typeof fetch
}

export class DownloadError extends Error {
  constructor(
    readonly code: 'http' | 'too_large' | 'mismatch' | 'stalled',
    message: string,
  ) {
    super(message)
  }
}

/** A GET that fails unless the server answers with success. */
export async function fetchOk(url: string, options: Pick<DownloadOptions, 'signal' | 'fetch'> = {}) {
  const response = await (options.fetch ?? fetch)(url, { signal: options.signal })
  if (response.ok) return response
  await response.body?.cancel()
  throw new DownloadError('http', `배포 채널 응답 ${response.status}: ${url}`)
}

/** Counts and hashes the bytes that pass through it. */
function createMeter(expected: Expected | null, onBytes?: (count: number) => void) {
  const { algorithm, digest, encoding = 'hex', size, maxBytes = size ?? Number.POSITIVE_INFINITY } = expected ?? {}
  const hash = algorithm && createHash(algorithm)
  let count = 0
  return new Transform({
    transform(chunk: Buffer, _encoding, next) {
      count += chunk.length
      if (count > maxBytes) return next(new DownloadError('too_large', '받은 크기가 배포 정보보다 커요'))
      hash?.update(chunk)
      onBytes?.(count)
      next(null, chunk)
    },
    flush(next) {
      const isRight = !hash || (hash.digest(encoding) === digest && count === (size ?? count))
      next(isRight ? null : new DownloadError('mismatch', '받은 파일의 체크섬이 배포 정보와 달라요'))
    },
  })
}

/**
 * Streams an address into a file and verifies its digest and size. On any failure the file is removed. It is incomplete
 * while this runs, so give it a temporary name and rename it afterwards.
 */
export async function downloadFile(url: string, path: string, options: DownloadOptions): Promise<void> {
  const { expected, unpack, mode, onProgress, idleMs = 60_000 } = options
  if (expected && !expected.digest) throw new DownloadError('mismatch', '받을 파일의 체크섬이 설정되지 않았어요')
  const stalled = new AbortController()
  const signal = AbortSignal.any([stalled.signal, ...(options.signal ? [options.signal] : [])])
  const timer = setTimeout(() => stalled.abort(new DownloadError('stalled', '내려받기가 응답하지 않아요')), idleMs)
  let closed: Promise<void> | undefined
  try {
    const { body } = await fetchOk(url, { signal, fetch: options.fetch })
    const meter = createMeter(expected, (count) => {
      timer.refresh()
      onProgress?.(count)
    })
    const file = createWriteStream(path, { mode })
    closed = new Promise((resolve) => file.once('close', resolve))
    const unpacking = unpack ? [unpack.stream, createMeter(unpack.expected)] : []
    await pipeline([body ? Readable.fromWeb(body) : Readable.from([]), meter, ...unpacking, file], { signal })
  } catch (error) {
    // A file that is still being opened would come back after its removal.
    await closed
    await rm(path, { force: true })
    throw signal.aborted ? signal.reason : error
  } finally {
    clearTimeout(timer)
  }
}
