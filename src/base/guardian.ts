import { type ChildProcess, spawn } from 'node:child_process'
import * as processFamily from './process-family.js'

/**
 * What the guardian runs. Each line that it reads names a process group that has begun ("+12") or ended ("-12"), or says
 * that the children are at work (">") or at rest again ("<"), or names a folder that goes with the app ("=/tmp/a").
 * It travels as text and so names no import: a loader may have renamed those.
 */
function guard(graceMs: number, lookEveryMs: number, given: typeof processFamily) {
  const { familyOf, killFamily, listProcesses, livingOf } = given
  /** Each with what it was last seen to have started. Once it has gone, nothing tells what was its own. */
  const leaders = new Map<number, ReturnType<typeof familyOf>>()
  const folders: string[] = []
  let timer: NodeJS.Timeout | undefined

  const look = () => {
    const processes = listProcesses()
    for (const leader of leaders.keys()) {
      const family = familyOf([leader], processes)
      if (family.some(({ pid }) => pid === leader)) leaders.set(leader, family)
    }
  }
  const hasEnded = (leader: number) => {
    const family = leaders.get(leader) ?? []
    leaders.delete(leader)
    if (family.length === 0) return
    const left = livingOf(family)
    killFamily([...left, ...familyOf(left.map(({ pid }) => pid))])
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {})

  let rest = ''
  process.stdin.setEncoding('utf8').on('data', (text: string) => {
    const lines = (rest + text).split('\n')
    rest = lines.pop()!
    for (const line of lines) {
      if (line.startsWith('=')) {
        folders.push(line.slice(1))
        continue
      }
      const leader = Number(line.slice(1))
      if (line.startsWith('+')) leaders.set(leader, [])
      else if (line.startsWith('-')) hasEnded(leader)
      else clearInterval(timer)
      if (line === '>') timer = setInterval(look, lookEveryMs)
    }
  })
  const leave = async () => {
    // Unlike `rmSync`, it looks into the folder again at each try, and so finds what a dying child wrote last.
    const { rm } = process.getBuiltinModule('node:fs/promises')
    const patiently = { recursive: true, force: true, maxRetries: 5, retryDelay: 50 }
    // Nobody is left to hear of a failure.
    await Promise.allSettled(folders.map((folder) => rm(folder, patiently)))
    process.exit()
  }
  // The app has gone, in whatever way.
  process.stdin.on('close', () => {
    if (process.platform === 'win32') {
      const { spawnSync } = process.getBuiltinModule('node:child_process')
      for (const leader of leaders.keys()) {
        spawnSync('taskkill', ['/F', '/T', '/PID', String(leader)], { windowsHide: true })
      }
      // What a leader that has ended already has left behind.
      killFamily([...leaders.values()].flat())
      return void leave()
    }
    clearInterval(timer)
    const family = familyOf([...leaders.keys()])
    for (const leader of leaders.keys()) {
      try {
        process.kill(-leader, 'SIGTERM')
      } catch {
        leaders.delete(leader)
      }
    }
    const end = Date.now() + graceMs
    const finish = () => {
      const left = livingOf(family).length > 0
      if (left && Date.now() < end) return void setTimeout(finish, 50)
      killFamily([...family, ...familyOf([...leaders.keys()])])
      void leave()
    }
    finish()
  })
}

/** Starts the small process that ends the app's children when the app itself was killed and can't. */
export function startGuardian(graceMs: number, lookEveryMs: number): ChildProcess {
  const call = `guard(${graceMs}, ${lookEveryMs}, { ${Object.keys(processFamily).join(', ')} })`
  const program = [...Object.values(processFamily), guard, call].join('\n')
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
