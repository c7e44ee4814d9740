import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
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

/** Removes the folders of tasks that were deleted in an earlier run. */
export async function removeDeletedPartitions(userDataDir: string) {
  // Electron spells it with a capital.
  for (const parent of (await readdir(userDataDir)).filter((name) => name.toLowerCase() === 'partitions')) {
    for (const name of await readdir(join(userDataDir, parent))) {
      const folder = join(userDataDir, parent, name)
      if (existsSync(join(folder, DELETED))) await rm(folder, { recursive: true, force: true })
    }
  }
}
