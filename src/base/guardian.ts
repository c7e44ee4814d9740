import { type ChildProcess, spawn } from 'node:child_process'
import * as processTree from './process-tree.js'

/**
 * The guardian's program. Each line of its input is a process group that has started ("+12") or ended ("-12"), or
 * starts (">") or stops ("<") the polling, or is a folder to delete when the app exits ("=/tmp/a").
 * It is passed as source text, so it can't refer to imports: a loader may have renamed them.
 */
function guard(graceMs: number, pollMs: number, given: typeof processTree) {
  const { processTreeOf, killProcesses, listProcesses, stillRunning } = given
  /** Each with the process tree of the last poll. Once a leader has exited, its descendants can't be determined. */
  const leaders = new Map<number, ReturnType<typeof processTreeOf>>()
  const folders: string[] = []
  let timer: NodeJS.Timeout | undefined

  const poll = () => {
    const processes = listProcesses()
    for (const leader of leaders.keys()) {
      const tree = processTreeOf([leader], processes)
      if (tree.some(({ pid }) => pid === leader)) leaders.set(leader, tree)
    }
  }
  const hasEnded = (leader: number) => {
    const tree = leaders.get(leader) ?? []
    leaders.delete(leader)
    if (tree.length === 0) return
    const left = stillRunning(tree)
    killProcesses([...left, ...processTreeOf(left.map(({ pid }) => pid))])
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {})

  let incomplete = ''
  process.stdin.setEncoding('utf8').on('data', (text: string) => {
    const lines = (incomplete + text).split('\n')
    incomplete = lines.pop()!
    for (const line of lines) {
      if (line.startsWith('=')) {
        folders.push(line.slice(1))
        continue
      }
      const leader = Number(line.slice(1))
      if (line.startsWith('+')) leaders.set(leader, [])
      else if (line.startsWith('-')) hasEnded(leader)
      else clearInterval(timer)
      if (line === '>') timer = setInterval(poll, pollMs)
      // What has been left running on purpose by now, such as a server, no longer belongs to its leader.
      else if (line === '<') poll()
    }
  })
  const removeFoldersAndExit = async () => {
    // Unlike `rmSync`, it lists the folder again at each retry, and so finds what a dying child wrote last.
    const { rm } = process.getBuiltinModule('node:fs/promises')
    const withRetries = { recursive: true, force: true, maxRetries: 5, retryDelay: 50 }
    // No process is left that could report a failure.
    await Promise.allSettled(folders.map((folder) => rm(folder, withRetries)))
    process.exit()
  }
  // The app has exited or was killed.
  process.stdin.on('close', () => {
    if (process.platform === 'win32') {
      const { spawnSync } = process.getBuiltinModule('node:child_process')
      for (const leader of leaders.keys()) {
        spawnSync('taskkill', ['/F', '/T', '/PID', String(leader)], { windowsHide: true })
      }
      // Kills what leaders that have already exited left running.
      killProcesses([...leaders.values()].flat())
      return void removeFoldersAndExit()
    }
    clearInterval(timer)
    const tree = processTreeOf([...leaders.keys()])
    for (const leader of leaders.keys()) {
      try {
        process.kill(-leader, 'SIGTERM')
      } catch {
        leaders.delete(leader)
      }
    }
    const end = Date.now() + graceMs
    const finish = () => {
      const left = stillRunning(tree).length > 0
      if (left && Date.now() < end) return void setTimeout(finish, 50)
      killProcesses([...tree, ...processTreeOf([...leaders.keys()])])
      void removeFoldersAndExit()
    }
    finish()
  })
}

/** Starts the small process that ends the app's children after the app itself was killed. */
export function startGuardian(graceMs: number, pollMs: number): ChildProcess {
  const call = `guard(${graceMs}, ${pollMs}, { ${Object.keys(processTree).join(', ')} })`
  const program = [...Object.values(processTree), guard, call].join('\n')
  const guardian = spawn(process.execPath, ['-e', program], {
    // In a group of its own, so that a terminal's signals to the app don't reach it.
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    cwd: process.platform === 'win32' ? undefined : '/',
    env: { ELECTRON_RUN_AS_NODE: '1', SystemRoot: process.env.SystemRoot },
    windowsHide: true,
  })
  // It exits after the app and must not keep it alive.
  guardian.unref()
  const pipe = guardian.stdin as unknown as { unref(): void }
  pipe.unref()
  guardian.stdin!.on('error', (error) => console.warn('[processes] 파수 프로세스와 연결이 끊겼어요:', error.message))
  return guardian
}
