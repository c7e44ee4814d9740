import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { messageOf } from '../../shared/message-of.js'
import type { ShellDebugger } from '../../shell/shell.js'
import {
  formatBytes,
  maskSecretBody,
  oneLine,
  parseBody,
  redactPii,
  shownPath,
  summarizeKeys,
} from './screen-masking.js'

const MIB = 1024 * 1024
const KEPT_TYPES = ['XHR', 'Fetch']
const TRACKED_TYPES = [...KEPT_TYPES, 'Document', 'Script']
const EXCLUDED_PATH_RE = /^\/api\/(?:auth|mcp|oauth|.*token)(?:\/|$)/i
const INDEX_LIMIT = 15
const PROMPT_DATA = { items: 2, bytes: 4096, ageMs: 15_000 }

/** What is known of a request from the moment it is sent. */
interface SentRequest {
  method: string
  screenPath: string
  generation: number
  requestOrder: number
  /** A newer request with the same method and address has been sent. */
  superseded: boolean
}

interface TrackedRequest extends SentRequest {
  requestKey: string
  startedAt: number
  /** The response's address, when its body is worth keeping. */
  keptUrl?: URL
}

export interface CapturedResponse extends SentRequest {
  id: string
  /** With its query; secrets are removed only when it is shown. */
  path: string
  capturedAt: number
  bytes: number
  truncated: boolean
  keys: string[]
  /** Masked. */
  body: string
}

export interface ScreenPromptData {
  id: string
  path: string
  capturedAt: number
  data: unknown
}

function indexLine({ id, method, path, bytes, keys, truncated }: CapturedResponse, position: number) {
  const parts = [`${method} ${oneLine(shownPath(path))}`, formatBytes(bytes), `keys: ${keys.join(', ') || '(없음)'}`]
  return `${position + 1}. [${id}] ${parts.join(' — ')}${truncated ? ' (잘림)' : ''}`
}

/** Stores the masked JSON responses that the web app gets from its own API, and detects when the page is idle. */
export function createScreenCapture(
  dbg: Pick<ShellDebugger, 'attach' | 'isAttached' | 'sendCommand' | 'on'>,
  {
    wrenfieldOrigin,
    maxBodyBytes = 256 * 1024,
    maxTotalBytes = 10 * MIB,
    loadingSince = () => -Infinity,
    now = Date.now,
  }: {
    wrenfieldOrigin: string
    maxBodyBytes?: number
    maxTotalBytes?: number
    /** When the document that still loads was opened; -Infinity when none does. */
    loadingSince?: () => number
    now?: () => number
  },
) {
  const { origin } = new URL(wrenfieldOrigin)
  /** By method and address, oldest first. */
  const entries = new Map<string, CapturedResponse>()
  const inFlight = new Map<string, TrackedRequest>()
  const reading = new Set<TrackedRequest>()
  let attached = false
  let disposed = false
  let screenPath = '/'
  let contextKey = '/'
  /** Incremented by every change of screen and every clear, so that late responses are dropped. */
  let generation = 0
  let lastId = 0
  let lastOrder = 0
  let lastActivity = now()
  let lastIndex: CapturedResponse[] = []

  function ownUrl(address: string) {
    const url = URL.canParse(address) ? new URL(address) : null
    return url?.origin === origin ? url : null
  }

  const newestFirst = () => [...entries.values()].sort((one, other) => other.capturedAt - one.capturedAt)

  function onRequest({ requestId, type = 'Other', request }: Protocol.Network.RequestWillBeSentEvent) {
    if (!TRACKED_TYPES.includes(type) || !ownUrl(request.url)) return
    const method = request.method || 'GET'
    const requestKey = `${method} ${request.url}`
    const earlier = [...inFlight.values(), ...reading].filter((other) => other.requestKey === requestKey)
    for (const other of [...earlier, entries.get(requestKey)]) if (other) other.superseded = true
    lastActivity = now()
    const sent = { method, screenPath, generation, requestOrder: ++lastOrder, superseded: false }
    inFlight.set(requestId, { ...sent, requestKey, startedAt: lastActivity })
  }

  function onResponse({ requestId, type, response }: Protocol.Network.ResponseReceivedEvent) {
    const request = inFlight.get(requestId)
    const url = KEPT_TYPES.includes(type) ? ownUrl(response.url) : null
    if (!request || !url?.pathname.startsWith('/api/') || EXCLUDED_PATH_RE.test(url.pathname)) return
    if (/json/i.test(response.mimeType) && response.status >= 200 && response.status < 300) request.keptUrl = url
  }

  function store(request: TrackedRequest, url: URL, text: string) {
    const path = url.pathname + url.search
    const key = `${request.method} ${origin}${path}`
    if (request.superseded || (entries.get(key)?.requestOrder ?? 0) > request.requestOrder) return
    const masked = redactPii(maskSecretBody(text))
    const truncated = Buffer.byteLength(masked) > maxBodyBytes
    const body = truncated
      ? Buffer.from(masked)
          .toString('utf8', 0, maxBodyBytes)
          .replace(/\ufffd$/, '')
      : masked
    const content = { body, bytes: Buffer.byteLength(body), truncated, keys: summarizeKeys(masked) }
    entries.delete(key)
    entries.set(key, { ...request, ...content, id: `d${++lastId}`, path, capturedAt: now() })

    let total = [...entries.values()].reduce((sum, { bytes }) => sum + bytes, 0)
    for (const [oldKey, { bytes }] of entries) {
      if (total <= maxTotalBytes || oldKey === key) break
      entries.delete(oldKey)
      total -= bytes
    }
  }

  async function onEnd({ requestId }: { requestId: string }, hasLoaded: boolean) {
    const request = inFlight.get(requestId)
    if (!request) return
    inFlight.delete(requestId)
    lastActivity = now()
    const url = request.keptUrl
    if (!hasLoaded || !url || request.generation !== generation) return
    reading.add(request)
    try {
      const answer = await dbg.sendCommand('Network.getResponseBody', { requestId })
      const { body, base64Encoded } = answer as Protocol.Network.GetResponseBodyResponse
      if (request.generation !== generation) return
      store(request, url, base64Encoded ? Buffer.from(body, 'base64').toString() : body)
    } catch (error) {
      console.warn('[screen-capture] 본문을 읽지 못했어요:', shownPath(url.href), messageOf(error))
    } finally {
      reading.delete(request)
    }
  }

  async function handleMessage(method: string, params: unknown) {
    if (method === 'Network.requestWillBeSent') onRequest(params as Protocol.Network.RequestWillBeSentEvent)
    else if (method === 'Network.responseReceived') onResponse(params as Protocol.Network.ResponseReceivedEvent)
    else if (method === 'Network.loadingFinished') await onEnd(params as Protocol.Network.LoadingFinishedEvent, true)
    else if (method === 'Network.loadingFailed') await onEnd(params as Protocol.Network.LoadingFailedEvent, false)
  }

  function clear() {
    generation += 1
    for (const held of [entries, inFlight, reading]) held.clear()
    lastIndex = []
    lastActivity = now()
  }

  function buildIndex(path: string) {
    const all = newestFirst()
    const own = all.filter((entry) => entry.screenPath === path)
    lastIndex = (own.length > 0 ? own : all).slice(0, INDEX_LIMIT)
    return lastIndex
  }

  dbg.on('message', (_event, method, params) => void handleMessage(method, params))
  dbg.on('detach', (_event, reason) => {
    attached = false
    clear()
    if (!disposed) console.warn('[screen-capture] 디버거가 떨어졌어요:', reason)
  })

  return {
    /** Fails before the view has loaded its first page. */
    async attach() {
      if (attached) return
      if (!dbg.isAttached()) dbg.attach('1.3')
      // Large buffers, so that a body is still available when it is read.
      await dbg.sendCommand('Network.enable', { maxResourceBufferSize: 10 * MIB, maxTotalBufferSize: 50 * MIB })
      attached = true
    },
    handleMessage,
    clear,
    /** The view is about to close, which detaches the debugger. */
    dispose() {
      disposed = true
    },

    /** `key` is the whole address: another query or fragment is another screen. */
    setScreenPath(path: string, key = path) {
      if (path !== screenPath || key !== contextKey) generation += 1
      screenPath = path
      contextKey = key
    },

    /** The responses of a screen, or all when it has none. Numbers given to `get` refer to the latest list. */
    indexLines: (path: string) => buildIndex(path).map(indexLine),

    /** By its number in the index, its id, or a part of its address. */
    get(reference: number | string, path: string): CapturedResponse | null {
      if (typeof reference === 'number') {
        return (lastIndex.length > 0 ? lastIndex : buildIndex(path))[reference - 1] ?? null
      }
      const all = reference ? newestFirst() : []
      // Searches the masked address: hits and misses in the real one would reveal its secrets.
      const hasPart = (entry: CapturedResponse) => (origin + shownPath(entry.path)).includes(reference)
      return all.find(({ id }) => id === reference) ?? all.find(hasPart) ?? null
    },

    /** Small, fresh bodies of the current screen; none while it loads. */
    promptData(): ScreenPromptData[] {
      if (!attached || inFlight.size > 0 || reading.size > 0) return []
      const candidates = newestFirst().filter((entry) => entry.generation === generation && entry.method === 'GET')
      // One API with several queries: which filter the screen shows now cannot be determined.
      if (new Set(candidates.map(({ path }) => path.split('?')[0])).size < candidates.length) return []
      const items: ScreenPromptData[] = []
      let room = PROMPT_DATA.bytes
      for (const { id, path, capturedAt, body, bytes, superseded, truncated } of candidates) {
        const age = now() - capturedAt
        if (superseded || truncated || age < 0 || age > PROMPT_DATA.ageMs || bytes > room) continue
        const data = parseBody(body)
        if (data === undefined) continue
        room -= bytes
        if (items.push({ id, path: shownPath(path), capturedAt, data }) === PROMPT_DATA.items) break
      }
      return items
    },

    /** Waits until the page and its own requests have loaded. Those older than the limit are streams, and are ignored. */
    async settle({ idleMs = 500, timeoutMs = 8000 } = {}) {
      const start = now()
      for (;;) {
        // A page whose scripts are on their way sends no request of its own yet.
        if (loadingSince() > start - timeoutMs) lastActivity = now()
        const isWaiting = [...inFlight.values()].some(({ startedAt }) => startedAt > start - timeoutMs)
        if (!isWaiting && now() - lastActivity >= idleMs) return { settled: true }
        if (now() - start >= timeoutMs) return { settled: false }
        await pause(25)
      }
    },
  }
}

export type ScreenCapture = ReturnType<typeof createScreenCapture>
