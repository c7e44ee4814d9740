import { readdirSync, readFileSync } from 'node:fs'

/** Chromium and agents release memory some seconds after they have become idle. */
const SETTLE_MS = 15_000

/** The ids of a process and all below it whose command line counts. */
export function processesBelow(root: number, counts = (_command: string) => true) {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      try {
        const [, parent] = /\) \S (\d+)/.exec(readFileSync(`/proc/${id}/stat`, 'utf8')) ?? []
        return [[Number(id), Number(parent)] as const]
      } catch {
        return []
      }
    })
  const family = [root]
  for (const id of family) family.push(...parents.filter(([, parent]) => parent === id).map(([child]) => child))
  return family.filter((id) => {
    try {
      return counts(readFileSync(`/proc/${id}/cmdline`, 'utf8'))
    } catch {
      return false
    }
  })
}

/** Memory of a process and all below it, in MiB. What several share counts by halves. */
export function memoryBelow(root: number, counts?: (command: string) => boolean) {
  const sizes = processesBelow(root, counts).map((id) => {
    try {
      return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1] ?? 0)
    } catch {
      return 0
    }
  })
  return sizes.reduce((sum, size) => sum + size, 0) / 1_024
}

export const settle = () => new Promise((resolve) => setTimeout(resolve, SETTLE_MS))
