import { readFileSync } from 'node:fs'
import { processTreeOf } from '../../src/base/process-tree.js'

/** Chromium and agents release memory some seconds after they have become idle. */
const SETTLE_MS = 15_000

/** The ids of a process and all below it whose command line counts. */
export function processesBelow(root: number, counts = (_command: string) => true) {
  const family = processTreeOf([root]).map(({ pid }) => pid)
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
