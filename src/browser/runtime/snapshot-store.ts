import { randomUUID } from 'node:crypto'
import type { BrowserSnapshot, BrowserSnapshotItem } from './tab-driver.js'

const MAX_DIFF_BYTES = 16_384
const TRUNCATION_SUFFIX = '\n[diff truncated at 16 KiB; take a full snapshot]'
const CONTEXT = 3

const linesOf = (text: string) => (text ? text.split('\n') : [])
const keyOf = ({ ref, role, name }: BrowserSnapshotItem) => ref ?? `~${role}:${name}`

/** Every line of both texts, prefixed with a blank, "-" or "+". On a tie the deletion comes first. */
function diffLines(before: string[], after: string[]) {
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head++
  let tail = 0
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  const old = before.slice(head, before.length - tail)
  const next = after.slice(head, after.length - tail)

  const width = next.length + 1
  const table = new Uint32Array((old.length + 1) * width)
  const common = (i: number, j: number) => table[i * width + j]!
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = next.length - 1; j >= 0; j--) {
      table[i * width + j] =
        old[i] === next[j] ? common(i + 1, j + 1) + 1 : Math.max(common(i + 1, j), common(i, j + 1))
    }
  }

  const lines = before.slice(0, head).map((line) => ` ${line}`)
  for (let i = 0, j = 0; i < old.length || j < next.length; ) {
    if (old[i] === next[j]) {
      lines.push(` ${old[i++]}`)
      j++
    } else if (j === next.length || (i < old.length && common(i + 1, j) >= common(i, j + 1))) lines.push(`-${old[i++]}`)
    else lines.push(`+${next[j++]}`)
  }
  return lines.concat(before.slice(before.length - tail).map((line) => ` ${line}`))
}

function unifiedDiff(before: string, after: string) {
  const lines = diffLines(linesOf(before), linesOf(after))
  const hunks: { first: number; last: number }[] = []
  for (const [at, line] of lines.entries()) {
    if (line[0] === ' ') continue
    const hunk = hunks.at(-1)
    if (hunk && at - hunk.last <= 2 * CONTEXT + 1) hunk.last = at
    else hunks.push({ first: at, last: at })
  }
  return hunks
    .flatMap(({ first, last }) => {
      const start = Math.max(0, first - CONTEXT)
      const span = lines.slice(start, last + CONTEXT + 1)
      const rangeWithout = (mark: string) => {
        const count = (part: string[]) => part.filter((line) => line[0] !== mark).length
        return `${count(lines.slice(0, start)) + Math.min(1, count(span))},${count(span)}`
      }
      return [`@@ -${rangeWithout('+')} +${rangeWithout('-')} @@`, ...span]
    })
    .join('\n')
}

function capDiff(text: string): Pick<BrowserSnapshot, 'text' | 'diffTruncated'> {
  const bytes = Buffer.from(text)
  if (bytes.length <= MAX_DIFF_BYTES) return { text }
  const end = bytes.lastIndexOf('\n', MAX_DIFF_BYTES - TRUNCATION_SUFFIX.length)
  return { text: bytes.toString('utf8', 0, end) + TRUNCATION_SUFFIX, diffTruncated: true }
}

/**
 * Numbers a tab's snapshots, and returns only the changes when `since` names the latest one of the same document and
 * most of its elements are still there.
 */
export function createSnapshotStore() {
  const storeId = randomUUID()
  let count = 0
  let previous: BrowserSnapshot | undefined

  return {
    record(snapshot: Omit<BrowserSnapshot, 'mode' | 'snapshotId'>, since?: string): BrowserSnapshot {
      const full: BrowserSnapshot = { ...snapshot, mode: 'full', snapshotId: `snapshot_${storeId}_${++count}` }
      const baseline = previous
      previous = full
      if (!baseline || baseline.snapshotId !== since || baseline.documentGeneration !== full.documentGeneration) {
        return full
      }
      const known = new Map(baseline.items.map((item) => [keyOf(item), JSON.stringify(item)]))
      const keys = new Set(full.items.map(keyOf))
      const removedRefs = baseline.items.flatMap(({ ref }) => (ref && !keys.has(ref) ? [ref] : []))
      // Shorter than the changes.
      if (full.text && removedRefs.length > baseline.items.length / 2) return full
      return {
        ...full,
        mode: 'diff',
        items: full.items.filter((item) => known.get(keyOf(item)) !== JSON.stringify(item)),
        removedRefs,
        ...capDiff(unifiedDiff(baseline.text, full.text) || '요소 변화가 없어요.'),
      }
    },
  }
}
