import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { keepDamagedFile, readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import { fileIdentity } from '../base/change-file.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf, textOr } from '../shared/read-value.js'
import type { SessionUpdate } from '../shared/sessions.js'
import { encodeLedger, type LedgerRecord } from './ledger-file.js'
import { type LedgerTurn, openLedgerTurn } from './ledger-turn.js'
import { createOpenTurnFile } from './open-turn-file.js'

export const MAX_FILE_BYTES = 6 * 1024 * 1024
const CONVERSATION_ID = /^[\w-]+$/

interface Conversation extends LedgerRecord {
  path: string
  /** The identity of the file that this record was read from or written to. */
  identity: string | null
  isDamaged: boolean
  openTurnFile: ReturnType<typeof createOpenTurnFile>
  open: ReturnType<typeof openLedgerTurn> | null
}

const isTurn = (value: unknown): value is LedgerTurn =>
  typeof fieldsOf(value).turnId === 'string' && Array.isArray(fieldsOf(value).calls)

function readConversation(path: string): Conversation {
  const identity = fileIdentity(path)
  const file = readJsonFile(path)
  const { seq, checkpoint, turns } = fieldsOf(file.state === 'read' && file.value)
  return {
    seq: typeof seq === 'number' && Number.isInteger(seq) && seq > 0 ? seq : 0,
    checkpoint: textOr(checkpoint, null),
    turns: Array.isArray(turns) ? turns.filter(isTurn) : [],
    path,
    identity,
    isDamaged: file.state === 'damaged',
    openTurnFile: createOpenTurnFile(`${path}.open`),
    open: null,
  }
}

/** Records each turn's request, tool calls and answer, in one file per conversation. It never leaves this computer. */
export function createTurnLedger({
  dir,
  maxTurns = 50,
  maxBytes = MAX_FILE_BYTES,
  now = Date.now,
}: {
  dir: string
  maxTurns?: number
  maxBytes?: number
  now?: () => number
}) {
  const conversations = new Map<string, Conversation>()

  function load(id: string): Conversation | null {
    if (!CONVERSATION_ID.test(id)) return null
    const held = conversations.get(id)
    // A second running copy of the app may have written it.
    if (held && (held.open || held.identity === fileIdentity(held.path))) return held
    const read = readConversation(join(dir, `${id}.json`))
    conversations.set(id, read)
    recoverTurn(read)
    return read
  }

  /** Records the turn that a crash or a quit has cut off: what it did must not be missing from the next review. */
  function recoverTurn(conversation: Conversation) {
    const turn = conversation.openTurnFile.recover()
    if (!turn) return
    conversation.seq = Math.max(conversation.seq, Number(turn.turnId.slice(1)) || 0)
    try {
      if (conversation.turns.every(({ turnId }) => turnId !== turn.turnId)) addTurn(conversation, turn)
      conversation.openTurnFile.remove()
    } catch (error) {
      // It is kept, and saved with the next write.
      console.warn('[review] 끊긴 턴을 저장하지 못했어요:', messageOf(error))
    }
  }

  function addTurn(conversation: Conversation, turn: LedgerTurn) {
    conversation.turns = [...conversation.turns, turn].slice(-maxTurns)
    save(conversation)
  }

  function save(conversation: Conversation) {
    const { path } = conversation
    if (conversation.isDamaged) keepDamagedFile(path)
    conversation.isDamaged = false
    // Waiting for the disk would delay the end of every turn.
    writeFileAtomically(path, encodeLedger(conversation, maxBytes), { flush: false })
    conversation.identity = fileIdentity(path)
  }

  return {
    /** Opens a turn and returns its id. One that is still open is dropped. */
    begin(id: string, { userText = '', cwd }: { userText?: string; cwd?: string } = {}): string | null {
      const conversation = load(id)
      if (!conversation) return null
      conversation.seq += 1
      const turnId = `t${conversation.seq}`
      const turn = { turnId, userText, startedAt: now(), cwd }
      conversation.open = openLedgerTurn(turn, conversation.openTurnFile.add)
      mkdirSync(dir, { recursive: true, mode: 0o700 })
      conversation.openTurnFile.begin(turn)
      return turnId
    },

    observe(id: string, { update }: SessionUpdate) {
      conversations.get(id)?.open?.observe(update)
    },

    /** Throws when the file can't be written; the turn is kept, and saved with the next write. */
    end(id: string, { stopReason }: { stopReason?: string } = {}): LedgerTurn | null {
      const conversation = conversations.get(id)
      if (!conversation?.open) return null
      const turn = conversation.open.close(stopReason ?? null, now())
      conversation.open = null
      addTurn(conversation, turn)
      conversation.openTurnFile.remove()
      return turn
    },

    /** The ended turns that no review has covered, oldest first. None when `upToTurnId` is unknown. */
    turnsAfterCheckpoint(id: string, upToTurnId?: string | null): LedgerTurn[] {
      const { turns = [], checkpoint = null } = load(id) ?? {}
      const after = (wanted: string | null) => turns.findIndex(({ turnId }) => turnId === wanted) + 1
      return turns.slice(after(checkpoint), upToTurnId ? after(upToTurnId) : undefined)
    },

    setCheckpoint(id: string, turnId: string) {
      const conversation = load(id)
      if (!conversation || !turnId) return
      conversation.checkpoint = turnId
      save(conversation)
    },

    checkpoint: (id: string) => load(id)?.checkpoint ?? null,
    latestTurnId: (id: string) => load(id)?.turns.at(-1)?.turnId ?? null,

    /** The conversation was deleted. Deletes its file, and damaged copies of it. */
    remove(id: string) {
      conversations.delete(id)
      if (!CONVERSATION_ID.test(id) || !existsSync(dir)) return
      for (const name of readdirSync(dir)) if (name.startsWith(`${id}.json`)) rmSync(join(dir, name), { force: true })
    },
  }
}

export type TurnLedger = ReturnType<typeof createTurnLedger>
