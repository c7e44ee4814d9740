import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isTaskId } from '../../shared/ids.js'
import type { Shell } from '../../shell/shell.js'

/** Marks the folder of a deleted task's partition. The browser holds its files open until the app quits. */
const DELETED = 'task-deleted'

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
 * Removes the folders of tasks that were deleted in an earlier run, or closed before their first message. `isTask` gets
 * an id in lower case.
 */
export async function removeUnusedFolders(userDataDir: string, isTask: (id: string) => boolean) {
  // Electron spells the first one with a capital.
  const parents = (await readdir(userDataDir)).filter((name) => /^(?:partitions|task-runtime)$/i.test(name))
  for (const parent of parents) {
    for (const name of await readdir(join(userDataDir, parent))) {
      const folder = join(userDataDir, parent, name)
      const id = (parent === 'task-runtime' ? name : /^task-(.+)/i.exec(name)?.[1])?.toLowerCase()
      const isUnused = isTaskId(id) && !isTask(id)
      if (isUnused || existsSync(join(folder, DELETED))) await rm(folder, { recursive: true, force: true })
    }
  }
}
