import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isTaskId } from '../../shared/ids.js'
import type { Shell } from '../../shell/shell.js'

/** Marks the folder of a deleted task's partition. The browser holds its files open until the app quits. */
const DELETED = 'task-deleted'

/** What the browser loads and builds again: up to 28 MB for each task. `Cache` always exists, and is removed last. */
const CACHES = ['Code Cache', 'GPUCache', 'DawnGraphiteCache', 'DawnWebGPUCache', 'Service Worker', 'Cache']

export const taskPartition = (taskId: string) => `persist:task-${taskId}`

/** Clears the login, storage and cache of a deleted task. */
export async function clearTaskPartition({ session }: Pick<Shell, 'session'>, taskId: string) {
  const own = session.fromPartition(taskPartition(taskId))
  if (own.storagePath) {
    mkdirSync(own.storagePath, { recursive: true })
    writeFileSync(join(own.storagePath, DELETED), '')
  }
  await own.clearData()
}

/**
 * Removes the folders of tasks that were deleted in an earlier run, or closed before their first message, and the caches
 * of those that are not open. `isTask` and `isOpen` get an id in lower case.
 */
export async function removeUnusedFolders(userDataDir: string, isTask: (id: string) => boolean, isOpen = isTask) {
  // Electron spells the first one with a capital.
  const parents = (await readdir(userDataDir)).filter((name) => /^(?:partitions|task-runtime)$/i.test(name))
  for (const parent of parents) {
    for (const name of await readdir(join(userDataDir, parent))) {
      const folder = join(userDataDir, parent, name)
      const id = (parent === 'task-runtime' ? name : /^task-(.+)/i.exec(name)?.[1])?.toLowerCase()
      const isUnused = isTaskId(id) && !isTask(id)
      const caches = isTaskId(id) && !isOpen(id) && existsSync(join(folder, 'Cache')) ? CACHES : []
      const unused = isUnused || existsSync(join(folder, DELETED)) ? [''] : caches
      for (const path of unused) await rm(join(folder, path), { recursive: true, force: true })
    }
  }
}
