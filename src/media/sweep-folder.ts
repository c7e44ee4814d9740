import { readdir, rm, rmdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'

const DAY = 24 * 60 * 60 * 1000

/** Deletes the files in a folder that are too old, then the oldest ones until the rest is small enough. */
export async function sweepFolder(folder: string, { maxAgeMs = 14 * DAY, maxBytes = 1024 ** 3 } = {}) {
  const names = await readdir(folder, { recursive: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  const found = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name)
      const stats = await stat(path).catch(() => null)
      return stats?.isFile() ? [{ path, size: stats.size, time: stats.mtimeMs }] : []
    }),
  )
  const newestFirst = found.flat().sort((a, b) => b.time - a.time)
  const oldest = Date.now() - maxAgeMs
  let total = 0
  const deletions = newestFirst.map(async ({ path, size, time }) => {
    total += size
    if (time >= oldest && total <= maxBytes) return false
    // A file that can't be deleted now is retried at the next start.
    const isGone = await rm(path, { force: true }).then(
      () => true,
      () => false,
    )
    // A folder of its own goes with its last file.
    if (isGone && dirname(path) !== folder) await rmdir(dirname(path)).catch(() => {})
    return isGone
  })
  const removed = (await Promise.all(deletions)).filter(Boolean).length
  return { removed }
}
