/*
 * Runs one melt process for a render and follows it through its stderr. Progress lines go to the
 * caller, the other lines to a short log that explains a failure. The promise settles when the
 * process closes or cannot be started.
 */
import { childProcesses } from '../../base/child-processes.js'
import { engineEnv, LOAD_FAILURE } from './run.js'

const LOG_TAIL = 20

export function parseProgress(line: string) {
  const found = /Current Frame:\s*(\d+),\s*percentage:\s*(\d+)/.exec(line)
  return found && { frame: Number(found[1]), percent: Number(found[2]) }
}

interface MeltRun {
  melt: string
  args: readonly string[]
  cwd: string
  signal: AbortSignal
  onProgress(progress: { frame: number; percent: number }): void
}

/** Runs melt without a time limit and reports its progress. The signal ends it and all that it has started. */
export function runMelt({ melt, args, cwd, signal, onProgress }: MeltRun) {
  return new Promise<{ log: string[] }>((resolve, reject) => {
    const child = childProcesses.start(melt, ['-progress2', ...args], {
      cwd,
      env: engineEnv(melt),
      stdio: ['ignore', 'ignore', 'pipe'],
    })
    const stop = () => void childProcesses.end(child)
    const log: string[] = []
    let loadFailure: string | undefined
    let rest = ''

    child.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
      // The progress line is rewritten with carriage returns.
      const lines = (rest + chunk).split(/[\r\n]+/)
      // A chunk can end in the middle of a line, so the last piece waits for the next chunk.
      rest = lines.pop() ?? ''
      for (const line of lines.map((text) => text.trim())) {
        const progress = parseProgress(line)
        if (progress) onProgress(progress)
        else if (line && log.push(line) > LOG_TAIL) log.shift()
        if (LOAD_FAILURE.test(line)) loadFailure ??= line
      }
    })
    child.once('error', reject)
    child.once('close', (code, endedBy) => {
      signal.removeEventListener('abort', stop)
      // Checked before the exit code, because a melt that was stopped may still exit with 0.
      if (signal.aborted) return reject(new Error('작업을 멈췄어요.'))
      if (code === 0 && !loadFailure) return resolve({ log })
      const reason = loadFailure ?? (log.slice(-3).join(' / ') || '로그 없음')
      reject(new Error(`렌더링 실패(코드 ${code ?? endedBy}): ${reason}`))
    })
    signal.addEventListener('abort', stop)
    // A signal that was aborted before the listener was added does not fire again, so melt is
    // stopped here.
    if (signal.aborted) stop()
  })
}
