import { readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { gunzip, gzip } from 'node:zlib'
import { singleFlight } from '../../base/single-flight.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf, isRecord } from '../../shared/read-value.js'
import { BATCH_SUFFIX } from './batch-queue.js'

const CONFIG_TTL_MS = 3_600_000
const CONFIG_MS = 10_000
const UPLOAD_MS = 120_000
/** The server would refuse the same batch again. */
const REFUSED = [400, 403, 413]

/** Anything but false counts as true. */
export interface DiagnosticsRuntimeConfig {
  enabled?: unknown
  includeTranscript?: unknown
}
export interface DiagnosticsUploadResult {
  uploaded: string[]
  skipped?: 'disabled' | 'empty' | 'no-session'
}

export interface UploadOptions {
  wrenfieldUrl: string
  /** The login of the conversation's member, as far as it is known. Empty while no member is signed in. */
  getCookie(conversationId: string | null): Promise<string>
  fetchImpl: typeof fetch
  now(): number
  /** Replaces the server's. */
  runtimeConfig?: unknown
  logger: Pick<Console, 'warn'>
}

const normalizeConfig = (answer: unknown): DiagnosticsRuntimeConfig => {
  const { diagnostics } = fieldsOf(answer)
  return isRecord(diagnostics) ? diagnostics : fieldsOf(answer)
}
/** The id is at the beginning of a batch. */
const conversationOf = (batch: Buffer) =>
  /"conversation_id":"([\w-]+)"/.exec(batch.subarray(0, 1_000).toString('latin1'))?.[1] ?? null
const isUrgent = (name: string) => name.startsWith('u-')

/** Uploads the queued batches to the shop's server, as far as its configuration allows. */
export function createUploader(folder: string, options: UploadOptions) {
  const { wrenfieldUrl, getCookie, fetchImpl, now, runtimeConfig, logger } = options
  let cache: { value: DiagnosticsRuntimeConfig; at: number } | null = null

  const request = (path: string, cookie: string, limitMs: number, { headers, ...init }: RequestInit = {}) =>
    fetchImpl(new URL(path, wrenfieldUrl), {
      ...init,
      headers: { 'x-wrenfield-desktop': '1', ...headers, ...(cookie && { cookie }) },
      redirect: 'error',
      signal: AbortSignal.timeout(limitMs),
    })

  /** Never fails. While the server is unreachable, its last configuration stays in force. */
  async function config(): Promise<DiagnosticsRuntimeConfig> {
    if (runtimeConfig) return normalizeConfig(runtimeConfig)
    if (cache && now() - cache.at < CONFIG_TTL_MS) return cache.value
    try {
      const response = await request('/api/desktop/runtime-config', await getCookie(null), CONFIG_MS)
      if (response.ok) cache = { value: normalizeConfig(await response.json()), at: now() }
      else await response.body?.cancel()
    } catch {
      // The next call retries.
    }
    return cache?.value ?? { enabled: true, includeTranscript: true }
  }

  /** Null when the file can't be read: it is moved aside, and doesn't block the others. */
  async function readBatch(
    name: string,
    withTranscript: boolean,
  ): Promise<{ body: Buffer; conversationId: string | null } | null> {
    const path = join(folder, name)
    try {
      const stored = await readFile(path)
      const text = await promisify(gunzip)(stored)
      const conversationId = conversationOf(text)
      if (withTranscript || !text.includes('"transcript":')) return { body: stored, conversationId }
      const shortened = JSON.stringify({ ...JSON.parse(text.toString()), transcript: undefined })
      return { body: await promisify(gzip)(shortened), conversationId }
    } catch (error) {
      // A second running instance has sent it.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
      logger.warn('[diagnostics] 읽지 못한 묶음을 따로 둬요:', name, messageOf(error))
      await rename(path, `${path}.damaged`).catch(() => {})
      return null
    }
  }

  async function post(body: Buffer, cookie: string): Promise<number> {
    const headers = { 'content-type': 'application/json', 'content-encoding': 'gzip' }
    const response = await request('/api/desktop/diagnostics', cookie, UPLOAD_MS, { method: 'POST', headers, body })
    await response.body?.cancel()
    return response.status
  }

  async function uploadQueue({ limit = 10 } = {}): Promise<DiagnosticsUploadResult> {
    const uploaded: string[] = []
    const { enabled, includeTranscript } = await config()
    if (enabled === false) return { uploaded, skipped: 'disabled' }
    const login = await getCookie(null)
    const all = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith(BATCH_SUFFIX)).sort()
    const names = [...all.filter(isUrgent), ...(login ? all.filter((name) => !isUrgent(name)) : [])]
    if (names.length === 0) return { uploaded, skipped: all.length > 0 ? 'no-session' : 'empty' }

    /** The logins that the server no longer accepts. */
    const rejected = new Set<string>()
    let tried = 0
    for (const name of names) {
      // Few conversations have another login than the one on screen.
      if (tried === limit || (rejected.has(login) && !isUrgent(name))) break
      const batch = await readBatch(name, includeTranscript !== false)
      if (!batch) continue
      const { body, conversationId } = batch
      try {
        const cookie = await getCookie(conversationId)
        if (!isUrgent(name) && (!cookie || rejected.has(cookie))) continue
        tried++
        let status = await post(body, cookie)
        if (status === 401 && cookie && isUrgent(name)) status = await post(body, '')
        if (status === 401) {
          rejected.add(cookie)
          continue
        }
        if (REFUSED.includes(status)) logger.warn('[diagnostics] 거절된 묶음을 버려요:', name, status)
        else if (status >= 200 && status < 300) uploaded.push(name.slice(0, -BATCH_SUFFIX.length))
        else break
        await rm(join(folder, name), { force: true })
      } catch (error) {
        logger.warn('[diagnostics] 업로드 대기:', messageOf(error))
        break
      }
    }
    return { uploaded }
  }

  /** Set by each call: the running upload has read the queue before, and repeats it. */
  let isWanted = false
  const upload = singleFlight(async (options?: { limit?: number }): Promise<DiagnosticsUploadResult> => {
    const uploaded: string[] = []
    for (;;) {
      isWanted = false
      const result = await uploadQueue(options)
      uploaded.push(...result.uploaded)
      if (!isWanted) return { ...result, uploaded }
    }
  })

  return {
    config,
    uploadPending(options?: { limit?: number }) {
      isWanted = true
      return upload(options)
    },
  }
}
