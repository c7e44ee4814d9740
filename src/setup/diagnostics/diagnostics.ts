import { randomUUID } from 'node:crypto'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../../base/atomic-file.js'
import { messageOf } from '../../shared/message-of.js'
import { WRENFIELD_URL } from '../../shared/product-constants.js'
import { fieldsOf } from '../../shared/read-value.js'
import { createBatchQueue, type DiagnosticBatch } from './batch-queue.js'
import { transcriptHasComputerContent } from './privacy.js'
import { createPrivateMarks } from './private-marks.js'
import { sanitize } from './redaction.js'
import { createTurnFiles, type DiagnosticTurn, type OpenTurn } from './turn-file.js'
import { createUploader, type UploadOptions } from './upload.js'

const HEARTBEAT_MS = 5 * 60_000
const UPLOAD_INTERVAL_MS = 60_000
/** A shorter text is a typing error, and would match inside ordinary words. */
const SHORTEST_SECRET = 8

export interface DiagnosticsOptions extends Partial<UploadOptions> {
  userDataDir: string
  appVersion?: string
  platform?: string
  arch?: string
  getTranscript?(conversationId: string): readonly unknown[]
  homeDir?: string
  /** Every closed turn, heartbeat and urgent record starts an upload. */
  autoUpload?: boolean
}

/** What the folder's `state.json` contains. */
interface DiagnosticsState {
  installId: string
  appSessionId: string
  turnSeq: number
  batchSeq: number
}

interface DiagnosticEvent {
  at: string
  type: string
  data: unknown
}

interface TurnStart {
  conversationId?: string | null
  userText?: string
  attachments?: readonly unknown[]
  vendor?: string | null
  model?: string | null
  privateMode?: boolean
}

type ChatTurn = OpenTurn & { flushedCount: number; privateMode: boolean; heartbeatTimer?: NodeJS.Timeout }

interface Closing {
  reason: string
  partial: boolean
  crashed?: boolean
  transcript?: readonly unknown[]
  /** The first event that no heartbeat has sent yet. */
  from?: number
}

/** The installation keeps its id; every run gets a new one. */
function openState(path: string, warn: (error: unknown) => void) {
  const file = readJsonFile(path)
  const stored = fieldsOf(file.state === 'read' && file.value)
  const isWhole = typeof stored.installId === 'string' && typeof stored.appSessionId === 'string'
  const installId = isWhole ? String(stored.installId) : randomUUID()
  const state: DiagnosticsState = {
    batchSeq: 0,
    ...(isWhole && stored),
    installId,
    appSessionId: randomUUID(),
    turnSeq: 0,
  }
  try {
    writeFileAtomically(path, `${JSON.stringify(state)}\n`, { flush: !isWhole })
  } catch (error) {
    // A full disk or an unusable folder must not keep the app from starting.
    warn(error)
  }
  return state
}

const nameOfAttachment = (attachment: unknown) => {
  const { name, path, type } = fieldsOf(attachment)
  return name ?? path ?? type ?? null
}

/** Records what happens in the app, turn by turn and redacted, and sends it to the shop's server for support. */
export function createDiagnostics({
  userDataDir,
  appVersion = '',
  platform = process.platform,
  arch = process.arch,
  wrenfieldUrl = WRENFIELD_URL,
  getCookie = async () => '',
  getTranscript = () => [],
  fetchImpl = (...values) => fetch(...values),
  now = Date.now,
  homeDir = homedir(),
  runtimeConfig,
  autoUpload = true,
  logger = console,
}: DiagnosticsOptions) {
  const folder = join(userDataDir, 'diagnostics')
  const warnOfFiles = (error: unknown) => logger.warn('[diagnostics] 기록을 저장하지 못했어요:', messageOf(error))
  const { installId, appSessionId } = openState(join(folder, 'state.json'), warnOfFiles)
  const turnFiles = createTurnFiles(join(folder, 'turns'), appSessionId, { now, warn: warnOfFiles })
  const queue = createBatchQueue(join(folder, 'queue'))
  const marks = createPrivateMarks(join(folder, 'private-conversations'))
  const uploadOptions = { wrenfieldUrl, getCookie, fetchImpl, now, runtimeConfig, logger }
  const { config, uploadPending } = createUploader(join(folder, 'queue'), uploadOptions)
  const app = { version: appVersion, platform, arch }

  /** The running turns by conversation. */
  const turns = new Map<string | null, ChatTurn>()
  /** Holds what happens outside of turns. */
  let system: OpenTurn | null = null
  const secrets = new Set<string>()
  let turnSeq = 0
  let urgentSeq = 0
  let stopped = false
  let uploadTimer: NodeJS.Timeout | undefined

  const timeNow = () => new Date(now()).toISOString()
  function eventOf(type: string, data: unknown) {
    const event: DiagnosticEvent = { at: timeNow(), type: type || 'event', data: sanitize(data, '', homeDir, secrets) }
    return JSON.stringify(event)
  }
  const warnOfQueue = (error: unknown) => logger.warn('[diagnostics] 큐 저장 실패:', messageOf(error))
  const uploadSoon = () => void (autoUpload && uploadPending().catch(() => {}))

  function batchFor(
    turn: DiagnosticTurn,
    { reason, partial, crashed = false, transcript, from = 0 }: Closing,
  ): DiagnosticBatch {
    const head = {
      batch_id: randomUUID(),
      install_id: installId,
      app_session_id: appSessionId,
      conversation_id: turn.conversationId,
      agent_session_id: turn.agentSessionId,
      turn_id: turn.id,
      reason,
      partial,
      crashed,
      app,
      started_at: turn.startedAt,
      ended_at: timeNow(),
    }
    return {
      head,
      events: turn.events.slice(from),
      tail: transcript ? { transcript: sanitize(transcript, '', homeDir, secrets) } : {},
    }
  }

  /** The turn's file is deleted only once its batch is on the disk; otherwise the next start recovers it. */
  async function closeTurn(turn: DiagnosticTurn | OpenTurn, closing: Closing): Promise<string> {
    if (turns.get(turn.conversationId) === turn) turns.delete(turn.conversationId)
    if (turn === system) system = null
    const batch = batchFor(turn, closing)
    try {
      if ('flushTurnFile' in turn) turn.flushTurnFile()
      const writing = queue.enqueue(batch)
      if (writing) await writing
      // The next system turn has the same file.
      if (turn.id === system?.id) return batch.head.batch_id
      if (writing) await turnFiles.removeLarge(turn.id)
      else turnFiles.remove(turn.id)
    } catch (error) {
      warnOfQueue(error)
    }
    return batch.head.batch_id
  }

  function closeChatTurn(turn: ChatTurn, closing: Closing) {
    clearInterval(turn.heartbeatTimer)
    turn.events.push(eventOf('turn.end', { reason: closing.reason }))
    return closeTurn(turn, { ...closing, from: turn.flushedCount })
  }

  function transcriptOf({ privateMode, conversationId }: ChatTurn) {
    if (privateMode || marks.isPrivateConversation(conversationId)) return undefined
    const items = conversationId ? getTranscript(conversationId) : []
    return transcriptHasComputerContent(items) ? undefined : items
  }

  /** The event belongs to the conversation's running turn, if there is one. */
  function record(type: string, data: unknown = {}, conversationId: string | null = null) {
    if (stopped) return
    const turn = turns.get(conversationId) ?? (system ??= turnFiles.open(`system-${appSessionId}`))
    turn.writeEvent(eventOf(type, data))
  }

  /** Sends the new events of a long turn. */
  async function heartbeat(turn: ChatTurn) {
    if (turn.events.length === turn.flushedCount) return
    turn.flushTurnFile()
    const count = turn.events.length
    const batch = batchFor(turn, { reason: 'heartbeat', partial: true, from: turn.flushedCount })
    await queue.enqueue(batch)
    turn.flushedCount = count
    uploadSoon()
  }

  /** Queues one event for immediate upload, also before a login. Never fails. */
  function recordUrgent(type: string, data: unknown = {}): string | null {
    if (stopped) return null
    try {
      const id = `system-${appSessionId}-u${++urgentSeq}`
      const turn = {
        id,
        events: [eventOf(type, data)],
        startedAt: timeNow(),
        conversationId: null,
        agentSessionId: null,
      }
      const { head, events } = batchFor(turn, { reason: 'session', partial: true })
      const batchId = `u-${head.batch_id}`
      queue.writeBatch({ head: { ...head, batch_id: batchId }, events, tail: { anonymous: true } })
      uploadSoon()
      return batchId
    } catch (error) {
      warnOfQueue(error)
      return null
    }
  }

  return {
    installId,
    supportCode: `WF-${installId.replaceAll('-', '').slice(0, 8).toUpperCase()}`,
    ...marks,
    record,
    recordUrgent,
    heartbeat: () => Promise.all([...turns.values()].map(heartbeat)),
    config,
    uploadPending,

    /** Redacts a key in every later record, also one that doesn't look like a key. */
    hideSecret(secret: string) {
      if (secret.length >= SHORTEST_SECRET) secrets.add(secret)
    },

    recordError(error: unknown, { conversationId = null, ...context }: { conversationId?: string | null } = {}) {
      const { name = null, code = null } = fieldsOf(error)
      record('session.error', { name, message: messageOf(error), code, ...context, conversationId }, conversationId)
    },

    setSessionId(id: string | null, conversationId: string) {
      const turn = turns.get(conversationId)
      if (turn) turn.agentSessionId = id || null
    },

    beginTurn({
      conversationId = null,
      userText = '',
      attachments = [],
      vendor = null,
      model = null,
      ...turn
    }: TurnStart) {
      if (stopped) return null
      const privateMode = turn.privateMode || marks.isPrivateConversation(conversationId)
      const last = turns.get(conversationId)
      clearInterval(last?.heartbeatTimer)
      if (last) void closeTurn(last, { reason: 'interrupted', partial: true })
      if (system) void closeTurn(system, { reason: 'session', partial: true })
      const current: ChatTurn = Object.assign(turnFiles.open(`${appSessionId}-${++turnSeq}`, conversationId), {
        flushedCount: 0,
        privateMode,
      })
      turns.set(conversationId, current)
      const names = privateMode ? [] : attachments.map(nameOfAttachment)
      record('turn.start', { conversation_id: conversationId, vendor, model, attachments: names }, conversationId)
      record('user.message', privateMode ? {} : { text: userText, attachments }, conversationId)
      current.flushTurnFile()
      current.heartbeatTimer = setInterval(() => heartbeat(current).catch(() => {}), HEARTBEAT_MS).unref()
      return current.id
    },

    async endTurn(turnId: string, { reason = 'turn' } = {}) {
      const turn = [...turns.values()].find(({ id }) => id === turnId)
      if (!turn) return { skipped: true }
      const transcript = reason === 'error' ? transcriptOf(turn) : undefined
      const batchId = await closeChatTurn(turn, { reason, partial: false, transcript })
      uploadSoon()
      return { batchId }
    },

    /** Queues the turns that a crash has left open, and starts uploading. */
    async start() {
      stopped = false
      const recovering = turnFiles.leftovers().flatMap((turn) => {
        if (turn.events.length > 0) return closeTurn(turn, { reason: 'recovered', partial: false, crashed: true })
        turnFiles.remove(turn.id)
        return []
      })
      clearInterval(uploadTimer)
      uploadTimer = setInterval(() => uploadPending().catch(() => {}), UPLOAD_INTERVAL_MS).unref()
      if (!recordUrgent('app.start', app)) uploadSoon()
      return { recovered: await Promise.all(recovering) }
    },

    /** Closes all open turns immediately. There is no need to wait for the last upload: the next start sends the rest. */
    async stop({ reason = 'quit' } = {}) {
      if (stopped) return
      stopped = true
      clearInterval(uploadTimer)
      const closeForQuit = (turn: ChatTurn) => {
        const transcript = turn.conversationId && reason === 'quit' ? transcriptOf(turn) : undefined
        return closeChatTurn(turn, { reason, partial: true, transcript })
      }
      await Promise.all([
        ...[...turns.values()].map(closeForQuit),
        system && closeTurn(system, { reason: 'app.stop', partial: true }),
      ])
      if (autoUpload) await uploadPending({ limit: 5 })
    },
  }
}

export type Diagnostics = ReturnType<typeof createDiagnostics>
