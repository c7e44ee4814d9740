import type { ChildProcess } from 'node:child_process'
import { childProcesses } from '../base/child-processes.js'
import { userShell } from '../base/user-shell.js'
import type { AdeOutput } from '../shared/ade.js'
import { textOr } from '../shared/read-value.js'
import type { ShellProgram } from './terminal-session.js'

export const MAX_OUTPUT = 400 * 1024
const MAX_COMMAND = 2_000
export const STILL_RUNNING = '앞 명령이 아직 실행 중이에요. 중지하거나 끝나길 기다려 주세요.'
/** A daemon that the command started may keep its pipes open for ever. */
const PIPE_WAIT_MS = 1_000

export type AdeExecResult =
  { code: number | null; signal: string | null; truncated: boolean } | { code: null; error: string }

interface ExecOptions {
  onOutput?(chunk: Omit<AdeOutput, 'id'>): void
  /** Replaces the login shell. */
  shell?: ShellProgram
}

/** A login shell's profile may have replaced the search path: a command finds the same programs as git and the agents. */
function withSearchPath(command: string, path: string | undefined) {
  return path ? `export PATH='${path.replaceAll("'", `'\\''`)}':"$PATH"\n${command}` : command
}

/** Runs the user's shell commands in a folder, one at a time. Cancelling one ends its child processes too. */
export function createCommandRunner(cwd: string, env: NodeJS.ProcessEnv, platform: string) {
  const isWindows = platform === 'win32'
  let running: ChildProcess | null = null

  const loginShell = (command: string): ShellProgram =>
    isWindows
      ? // The user's own code page, in which Windows writes otherwise, isn't UTF-8.
        { file: process.env.ComSpec || 'cmd.exe', args: ['/d', '/s', '/c', `"chcp 65001>nul & ${command}"`] }
      : { file: userShell(env, platform), args: ['-lc', withSearchPath(command, env.PATH)] }

  function cancel() {
    if (!running) return false
    void childProcesses.end(running)
    return true
  }

  async function exec(line: unknown, { onOutput, shell }: ExecOptions = {}): Promise<AdeExecResult> {
    const command = textOr(line, '').trim()
    if (!command) throw new Error('실행할 명령을 적어 주세요.')
    if (command.length > MAX_COMMAND) throw new Error('명령이 너무 길어요.')
    if (running) throw new Error(STILL_RUNNING)

    const { file, args } = shell ?? loginShell(command)
    const child = childProcesses.start(file, args, {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      // cmd.exe parses its command line itself, and doesn't support escaped quotes.
      windowsVerbatimArguments: isWindows && !shell,
    })
    running = child
    let size = 0
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream]?.setEncoding('utf8').on('data', (text: string) => {
        if (size > MAX_OUTPUT) return
        size += text.length
        if (size <= MAX_OUTPUT) return onOutput?.({ stream, text })
        onOutput?.({
          stream: 'stderr',
          text: '\n[출력이 너무 길어 명령을 멈췄어요. 서버는 터미널에서 실행해 주세요.]\n',
        })
        void childProcesses.end(child)
      })
    }
    let pipeTimer: NodeJS.Timeout | undefined
    child.once('exit', () => {
      pipeTimer = setTimeout(() => {
        child.stdout?.destroy()
        child.stderr?.destroy()
      }, PIPE_WAIT_MS)
    })
    const result = await new Promise<AdeExecResult>((resolve) => {
      child.on('error', ({ message }) => resolve({ code: null, error: message }))
      child.once('close', (code, signal) => resolve({ code, signal, truncated: size > MAX_OUTPUT }))
    })
    clearTimeout(pipeTimer)
    running = null
    return result
  }

  return { exec, cancel }
}
