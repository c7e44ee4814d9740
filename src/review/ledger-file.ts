import type { LedgerTurn } from './ledger-turn.js'

export interface LedgerRecord {
  /** The last turn number that was assigned. */
  seq: number
  /** The last turn that a finished review covered. */
  checkpoint: string | null
  turns: LedgerTurn[]
}

/** How much of a turn the file leaves out: nothing, outputs, inputs too, texts too. */
type Level = 0 | 1 | 2 | 3

function shrink(turn: LedgerTurn, level: Level): LedgerTurn {
  if (level === 0) return turn
  const calls = turn.calls.map((call) => ({ ...call, output: null, ...(level >= 2 && { input: null }) }))
  return { ...turn, calls, ...(level === 3 && { userText: '', answer: '' }) }
}

/** Ended turns never change, so each is encoded once and not at every write of a file of several megabytes. */
const encoded = new WeakMap<LedgerTurn, { sizes: number[]; level: Level; bytes: Buffer }>()

function bytesOf(turn: LedgerTurn, level: Level) {
  const known = encoded.get(turn)
  if (known?.level === level) return known.bytes
  const bytes = Buffer.from(JSON.stringify(shrink(turn, level)))
  const sizes = known?.sizes ?? []
  sizes[level] = bytes.length
  encoded.set(turn, { sizes, level, bytes })
  return bytes
}

const sizeOf = (turn: LedgerTurn, level: Level) => encoded.get(turn)?.sizes[level] ?? bytesOf(turn, level).length

/** Old turns lose detail first, then are dropped; the newest one is shortened only when it is too large alone. */
function fitTurns(turns: readonly LedgerTurn[], room: number) {
  const fitted = turns.map((turn) => ({ turn, level: 0 as Level }))
  // A comma after each but the last.
  let size = fitted.reduce((sum, { turn }) => sum + sizeOf(turn, 0) + 1, -1)
  for (const level of [1, 2, 3] as const) {
    for (const entry of fitted.slice(0, -1)) {
      if (size <= room) return fitted
      size += sizeOf(entry.turn, level) - sizeOf(entry.turn, entry.level)
      entry.level = level
    }
  }
  while (size > room && fitted.length > 1) size -= sizeOf(fitted.shift()!.turn, 3) + 1
  if (size > room && fitted[0]) fitted[0].level = 3
  return fitted
}

const COMMA = Buffer.from(',')
const END = Buffer.from(']}')

/** The content of a conversation's ledger file, fitted to its size limit. In chunks: joining them would copy it all. */
export function encodeLedger({ seq, checkpoint, turns }: LedgerRecord, maxBytes: number): Buffer[] {
  const start = Buffer.from(`{"seq":${seq},"checkpoint":${JSON.stringify(checkpoint)},"turns":[`)
  const fitted = fitTurns(turns, maxBytes - start.length - END.length)
  return [start, ...fitted.flatMap(({ turn, level }) => [COMMA, bytesOf(turn, level)]).slice(1), END]
}
