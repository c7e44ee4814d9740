import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'

/** A child gets this long to end by itself before its whole group is killed. */
const GRACE_MS = 2_000

export interface ChildProcesses {
  /** Starts a child in a process group of its own, so that what it starts ends with it. */
  start(command: string, values: readonly string[], options?: SpawnOptions): ChildProcess
  /** Ends one child and its group; resolves once the child has gone. Signals that it ignores don't save it. */
  end(child: ChildProcess, graceMs?: number): Promise<void>
  /** At quit: ends all that are left. */
  endAll(graceMs?: number): Promise<void>
  /** When the process itself ends and nothing may wait: kills all that are left. */
  killAll(): void
}

function signalGroup(child: ChildProcess, signal: NodeJS.Signals) {
  if (child.pid === undefined) return
  try {
    if (process.platform === 'win32') child.kill(signal)
    else process.kill(-child.pid, signal)
  } catch {
    // The group has gone already.
  }
}

/** Starts every child process of the app and sees to it that none outlives it. */
export function createChildProcesses(): ChildProcesses {
  const running = new Map<ChildProcess, Promise<void>>()

  const end = async (child: ChildProcess, graceMs = GRACE_MS) => {
    const gone = running.get(child)
    if (!gone) return
    signalGroup(child, 'SIGTERM')
    const timer = setTimeout(() => signalGroup(child, 'SIGKILL'), graceMs)
    await gone
    clearTimeout(timer)
    // A grandchild may have outlived its parent.
    signalGroup(child, 'SIGKILL')
  }

  return {
    start(command, values, options = {}) {
      const child = spawn(command, values, { detached: process.platform !== 'win32', windowsHide: true, ...options })
      running.set(
        child,
        new Promise((resolve) => {
          const forget = () => {
            running.delete(child)
            resolve()
          }
          child.once('exit', forget)
          // A program that can't be started never exits.
          child.once('error', () => child.pid === undefined && forget())
        }),
      )
      return child
    },
    end,
    async endAll(graceMs) {
      await Promise.all([...running.keys()].map((child) => end(child, graceMs)))
    },
    killAll() {
      for (const child of running.keys()) signalGroup(child, 'SIGKILL')
    },
  }
}

/** The app's one launcher. */
export const childProcesses = createChildProcesses()
process.once('exit', () => childProcesses.killAll())
