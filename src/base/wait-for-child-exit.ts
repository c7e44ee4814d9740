import type { ChildProcess } from 'node:child_process'

/** Resolves once a child has exited, and never ends it. Rejects with "timeout" after the limit; 0 waits without end. */
export function waitForChildExit(child: ChildProcess | null | undefined, timeoutMs = 7_000): Promise<void> {
  // A child without a process id never started, and no exit event will come.
  if (!child?.pid || child.exitCode !== null || child.signalCode !== null) return Promise.resolve()
  return new Promise((resolve, reject) => {
    const settle = (error?: Error) => {
      clearTimeout(timer)
      child.off('exit', ended).off('close', ended)
      if (error) reject(error)
      else resolve()
    }
    const ended = () => settle()
    const timer = timeoutMs > 0 ? setTimeout(() => settle(new Error('timeout')), timeoutMs) : undefined
    child.on('exit', ended).on('close', ended)
  })
}
