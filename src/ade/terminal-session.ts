import { profileEnvironment, userShell } from '../base/user-shell.js'
import { messageOf } from '../shared/message-of.js'
import { type Result, refuse } from '../shared/result.js'

export const REPLAY_LIMIT = 200 * 1024

export interface ShellProgram {
  file: string
  args: string[]
}

/** A program behind a pseudo-terminal. */
export interface TerminalChild {
  onData(listener: (text: string) => void): unknown
  onExit(listener: (end: { exitCode?: number }) => void): unknown
  write(text: string): void
  resize(cols: number, rows: number): void
  pause(): void
  resume(): void
  kill(): void
}

export type SpawnTerminal = (
  file: string,
  args: string[],
  options: { name: string; cols: number; rows: number; cwd: string; env: Record<string, string> },
) => TerminalChild

/** A login shell, which reads the user's profile: an app that is started from the desktop gets a short PATH. */
export const defaultShell = (
  env: NodeJS.ProcessEnv = process.env,
  platform: string = process.platform,
): ShellProgram =>
  platform === 'win32'
    ? { file: env.COMSPEC || 'powershell.exe', args: [] }
    : { file: userShell(env, platform), args: ['-l'] }

/** Without the variables that would make Node programs in the terminal behave like the app's own. */
export function terminalEnv(
  env: NodeJS.ProcessEnv = profileEnvironment(),
  platform: string = process.platform,
): Record<string, string> {
  const kept = Object.entries(env).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && !/^(ELECTRON_|NODE_OPTIONS$)/.test(entry[0]),
  )
  return {
    ...Object.fromEntries(kept),
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    TERM_PROGRAM: 'Wrenfield',
    // Few Linux systems have the Korean locale; without its locale a shell drops Korean letters.
    LANG: env.LANG || (platform === 'linux' ? 'C.UTF-8' : 'ko_KR.UTF-8'),
  }
}

const sizeOr = (value: unknown, fallback: number) =>
  typeof value === 'number' && Number.isInteger(value) && value >= 2 && value <= 1_000 ? value : fallback

/** Runs one shell, and keeps its latest output to replay it after a page reload. */
export function createTerminal({
  spawn,
  shell = defaultShell(),
  env = terminalEnv(),
  onData,
  onExit,
}: {
  spawn: SpawnTerminal
  shell?: ShellProgram
  env?: Record<string, string>
  onData(text: string): void
  onExit(code: number | null): void
}) {
  let current: TerminalChild | null = null
  let folder = ''
  let replay = ''
  let firstOutput = Promise.resolve()

  function follow(child: TerminalChild) {
    firstOutput = new Promise((resolve) => child.onData(() => resolve()))
    child.onData((text) => {
      if (child !== current) return
      replay += text
      // Truncating copies the whole text, so it isn't done for every chunk.
      if (replay.length > 2 * REPLAY_LIMIT) replay = replay.slice(-REPLAY_LIMIT)
      onData(text)
    })
    child.onExit(({ exitCode }) => {
      if (child !== current) return
      current = null
      onExit(exitCode ?? null)
    })
  }

  return {
    get running() {
      return current !== null
    },
    get cwd() {
      return folder || null
    },

    /** Starts the shell. A running one is reused, whichever folder it is in. */
    open({
      cwd,
      cols,
      rows,
    }: {
      cwd?: string
      cols?: unknown
      rows?: unknown
    }): Result<{ cwd: string; reused: boolean; replay: string }> {
      if (current) return { ok: true, cwd: folder, reused: true, replay: replay.slice(-REPLAY_LIMIT) }
      if (!cwd) return refuse('터미널을 열 폴더를 찾지 못했어요.')
      try {
        const size = { cols: sizeOr(cols, 80), rows: sizeOr(rows, 24) }
        current = spawn(shell.file, shell.args, { name: 'xterm-256color', ...size, cwd, env })
      } catch (error) {
        return refuse(`터미널을 열지 못했어요: ${messageOf(error)}`)
      }
      folder = cwd
      replay = ''
      follow(current)
      return { ok: true, cwd, reused: false, replay }
    },

    write(data: unknown) {
      if (!current || typeof data !== 'string' || !data) return false
      current.write(data)
      return true
    },

    resize(cols: unknown, rows: unknown) {
      if (!current || !Number.isInteger(cols) || !Number.isInteger(rows)) return false
      const child = current
      // Until then the library on Windows puts it off, and fails where nobody can catch it if the shell has exited.
      firstOutput.then(() => child.resize(sizeOr(cols, 80), sizeOr(rows, 24))).catch(() => {})
      return true
    },

    /** The shell blocks while its output isn't read. */
    pause: () => current?.pause(),
    resume: () => current?.resume(),

    /** Ends the shell without an exit event. */
    kill() {
      const child = current
      current = null
      replay = ''
      try {
        child?.kill()
      } catch (error) {
        console.warn('[terminal] 셸을 끝내지 못했어요:', messageOf(error))
      }
    },
  }
}
