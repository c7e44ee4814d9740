import { type ChildProcess, spawn } from 'node:child_process'
import { familyOf, killFamily, listProcesses } from './process-family.js'

/** What the guardian runs. Each line that it reads names a process group that has begun ("+12") or ended ("-12"). */
function guard(graceMs: number) {
  const leaders = new Set<number>()
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {})

  let rest = ''
  process.stdin.setEncoding('utf8').on('data', (text: string) => {
    const lines = (rest + text).split('\n')
    rest = lines.pop()!
    for (const line of lines) {
      if (line.startsWith('+')) leaders.add(Number(line.slice(1)))
      else leaders.delete(Number(line.slice(1)))
    }
  })
  // The app has gone, in whatever way.
  process.stdin.on('close', () => {
    if (process.platform === 'win32') {
      const { spawnSync } = process.getBuiltinModule('node:child_process')
      for (const leader of leaders) spawnSync('taskkill', ['/F', '/T', '/PID', String(leader)], { windowsHide: true })
      process.exit()
    }
    const family = familyOf([...leaders])
    for (const leader of leaders) {
      try {
        process.kill(-leader, 'SIGTERM')
      } catch {
        leaders.delete(leader)
      }
    }
    const end = Date.now() + graceMs
    const look = () => {
      const living = new Set(listProcesses().map(({ pid, started }) => `${pid} ${started}`))
      const left = family.some(({ pid, started }) => living.has(`${pid} ${started}`))
      if (left && Date.now() < end) return void setTimeout(look, 50)
      killFamily([...family, ...familyOf([...leaders])])
      process.exit()
    }
    look()
  })
}

/** Starts the small process that ends the app's children when the app itself was killed and can't. */
export function startGuardian(graceMs: number): ChildProcess {
  const program = `${[listProcesses, familyOf, killFamily, guard].join('\n')}\nguard(${graceMs})`
  const guardian = spawn(process.execPath, ['-e', program], {
    // A group of its own: what a terminal sends to the app doesn't reach it.
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    cwd: process.platform === 'win32' ? undefined : '/',
    env: { ELECTRON_RUN_AS_NODE: '1', SystemRoot: process.env.SystemRoot },
    windowsHide: true,
  })
  // It ends with the app and must not keep it alive.
  guardian.unref()
  const pipe = guardian.stdin as unknown as { unref(): void }
  pipe.unref()
  guardian.stdin!.on('error', (error) => console.warn('[processes] 파수 프로세스와 연결이 끊겼어요:', error.message))
  return guardian
}
