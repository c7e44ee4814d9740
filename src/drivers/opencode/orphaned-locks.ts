import { readdir, rm, stat } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { readJsonFile } from '../../base/atomic-file.js'
import { isRunning } from '../../base/is-running.js'
import { fieldsOf } from '../../shared/read-value.js'

/** A lock's owner writes its name right after creating it. */
const UNNAMED_MS = 3_000

function ownerOf(lock: string) {
  const file = readJsonFile(join(lock, 'meta.json'))
  const { pid, hostname: host } = fieldsOf(file.state === 'read' && file.value)
  return typeof pid === 'number' && pid > 0 ? { pid, host } : null
}

async function isOrphaned(lock: string, unnamedMs: number) {
  if (!ownerOf(lock)) await wait(unnamedMs, undefined, { ref: false })
  const { mtimeMs } = await stat(lock)
  const owner = ownerOf(lock)
  if (owner) return owner.host === hostname() && !isRunning(owner.pid)
  // Another process may have created it again during the wait.
  return Date.now() - mtimeMs > unnamedMs / 2
}

/**
 * Removes the locks that a killed OpenCode process left behind. The next process would wait a minute for each, which is
 * longer than a start may take. Never fails: a remaining lock expires.
 */
export async function removeOrphanedLocks(env: NodeJS.ProcessEnv, { unnamedMs = UNNAMED_MS } = {}) {
  const home = env.HOME || env.USERPROFILE
  const state = env.XDG_STATE_HOME || (home && join(home, '.local', 'state'))
  if (!state) return
  const folder = join(state, 'opencode', 'locks')
  const names = await readdir(folder).catch(() => [])
  const locks = names.filter((name) => name.endsWith('.lock')).map((name) => join(folder, name))
  await Promise.allSettled(
    locks.map(async (lock) => {
      if (await isOrphaned(lock, unnamedMs)) await rm(lock, { recursive: true })
    }),
  )
}
