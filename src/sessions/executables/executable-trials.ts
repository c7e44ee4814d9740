import { spawnSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { signalGroup } from '../../base/child-processes.js'
import { killProcesses, listProcesses, processTreeOf } from '../../base/process-tree.js'
import { runProgram } from '../../base/run-program.js'
import type { Environment } from '../child-environment.js'
import { parseVersion } from './versions.js'

/** Whether a program starts in an environment, and the version it reports. */
export interface Trial {
  starts: boolean
  version: string | null
}

/** Cache key. It changes with the file, and with the folders in which a script would look for its runtime. */
function keyOf(command: string, env: Environment): string | null {
  try {
    // Package managers give every version of a file the same modification time, so the inode and the status change time
    // are included.
    const { ino, size, mtimeMs, ctimeMs } = statSync(command)
    return [command, ino, size, mtimeMs, ctimeMs, env.PATH].join('\n')
  } catch {
    return null
  }
}

/** Windows has no process groups, but a process keeps the id of its exited parent. */
function endOrphans(pid: number, since: number) {
  const processes = listProcesses()
  const orphans = processes.filter(({ parent, started }) => parent === pid && Number(started) >= since)
  killProcesses(
    processTreeOf(
      orphans.map((orphan) => orphan.pid),
      processes,
    ),
  )
}

/** A failure may be temporary: a busy computer, or a runtime installed since. */
const FAILURE_CACHE_MS = 60_000

/** Checks whether programs start, and caches the result until the file changes. */
export function createExecutableTrials({
  /** A program that hasn't printed its version by then counts as one that doesn't start. */
  longestRunMs = 5_000,
} = {}) {
  const trials = new Map<string, Trial & { until: number }>()
  const running = new Map<string | null, Promise<unknown>>()

  function keep(key: string | null, exitCode: number | null, output: string): Trial {
    const starts = exitCode === 0
    const trial = { starts, version: starts ? parseVersion(output) : null }
    if (key) trials.set(key, { ...trial, until: starts ? Number.POSITIVE_INFINITY : Date.now() + FAILURE_CACHE_MS })
    return trial
  }

  function known(key: string | null): Trial | null {
    const trial = key === null ? undefined : trials.get(key)
    return trial && trial.until > Date.now() ? { starts: trial.starts, version: trial.version } : null
  }

  async function runInBackground(key: string | null, command: string, env: Environment) {
    // Twice the time limit: a busy computer slows good programs down, and this run blocks nothing.
    const { code, stdout } = await runProgram(command, ['--version'], { env, timeoutMs: 2 * longestRunMs })
    keep(key, code, stdout)
  }

  return {
    /** Runs the program synchronously, which blocks the whole app, unless the result is cached. */
    trySync(command: string, env: Environment): Trial {
      const key = keyOf(command, env)
      const trial = known(key)
      if (trial) return trial
      const options = { detached: process.platform !== 'win32', windowsHide: true, timeout: longestRunMs }
      const since = Date.now()
      const { pid, status, stdout } = spawnSync(command, ['--version'], {
        ...options,
        env,
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
        killSignal: 'SIGKILL',
      })
      // The time limit kills only the program itself. Its child processes are killed with the group.
      if (status !== 0 && pid && options.detached) signalGroup(pid, 'SIGKILL')
      else if (status === null && pid) endOrphans(pid, since)
      return keep(key, status, stdout ?? '')
    },

    /** Runs the program in the background and caches the result for `trySync`. Concurrent calls share a run. */
    async tryInBackground(command: string, env: Environment): Promise<void> {
      const key = keyOf(command, env)
      if (known(key)) return
      const run = running.get(key) ?? runInBackground(key, command, env).finally(() => running.delete(key))
      if (key) running.set(key, run)
      await run
    },
  }
}

export const executableTrials = createExecutableTrials()
