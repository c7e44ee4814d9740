import { createWriteStream, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setImmediate as yieldToLoop } from 'node:timers/promises'
import { createGzip, gzipSync } from 'node:zlib'
import { writeFileAtomically } from '../../base/atomic-file.js'
import { renameFile } from '../../base/rename-file.js'

export const DEFAULT_MAX_BATCH_BYTES = 25 * 1024 * 1024
export const BATCH_SUFFIX = '.json.gz'
/**
 * Up to this many characters are compressed synchronously, so that they are on the disk even if the app quits right
 * after.
 */
const SMALL_BATCH = 512 * 1024
/** A large batch is processed in slices of about this size, so that it doesn't block the event loop. */
const SLICE = 256 * 1024

/** A batch: its fields before the events, the events' JSON texts, and its fields after them. */
export interface DiagnosticBatch {
  head: { batch_id: string } & Record<string, unknown>
  events: readonly string[]
  tail: Record<string, unknown>
}

function* textOf({ head, events, tail }: DiagnosticBatch) {
  let text = `${JSON.stringify(head).slice(0, -1)},"events":[`
  for (const [index, event] of events.entries()) {
    text += index ? `,${event}` : event
    if (text.length < SLICE) continue
    yield text
    text = ''
  }
  const rest = JSON.stringify(tail).slice(1)
  yield text + (rest === '}' ? ']}' : `],${rest}`)
}

/**
 * Splits a batch into parts of about the limit each. The server treats a known id as a duplicate, so each has its own.
 */
async function split(batch: DiagnosticBatch, maxBytes: number): Promise<DiagnosticBatch[]> {
  const base = Buffer.byteLength([...textOf({ ...batch, events: [] })].join(''))
  const pieces: string[][] = [[]]
  let size = base
  for (const event of batch.events) {
    const bytes = Buffer.byteLength(event) + 1
    if (size > base && size + bytes > maxBytes) {
      pieces.push([])
      size = base
    }
    pieces.at(-1)!.push(event)
    if (Math.floor((size + bytes) / SLICE) > Math.floor(size / SLICE)) await yieldToLoop()
    size += bytes
  }
  if (pieces.length === 1) return [batch]
  const { head, tail } = batch
  return pieces.map((events, index) => ({
    head: { ...head, batch_id: `${head.batch_id}-p${index + 1}` },
    events,
    tail: { ...tail, split_of: head.batch_id, part: index + 1, parts: pieces.length },
  }))
}

/** Writes compressed batches into the folder from which they are uploaded. A file in it is always complete. */
export function createBatchQueue(folder: string) {
  const pathOf = ({ head }: DiagnosticBatch) => join(folder, head.batch_id + BATCH_SUFFIX)

  const writeBatch = (batch: DiagnosticBatch) =>
    writeFileAtomically(pathOf(batch), gzipSync([...textOf(batch)].join('')), { flush: false })

  async function writeLarge(batch: DiagnosticBatch) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    for (const piece of await split(batch, DEFAULT_MAX_BATCH_BYTES)) {
      const temporary = `${pathOf(piece)}.tmp`
      await pipeline(textOf(piece), createGzip(), createWriteStream(temporary, { mode: 0o600 }))
      renameFile(temporary, pathOf(piece))
    }
  }

  return {
    writeBatch,
    /** A small batch is written before this returns; a large one asynchronously, with a promise for its end. */
    enqueue(batch: DiagnosticBatch): Promise<void> | undefined {
      const length = batch.events.reduce((sum, event) => sum + event.length, JSON.stringify(batch.tail).length)
      if (length > SMALL_BATCH) return writeLarge(batch)
      writeBatch(batch)
      return undefined
    },
  }
}
