import { homedir } from 'node:os'
import { isatty } from 'node:tty'
import { runProgram } from '../base/run-program.js'
import { profileEnvironment, userShell } from '../base/user-shell.js'
import { withBinPath } from './child-environment.js'

/** The agents wait this long at most: a profile may never end. */
const TIMEOUT_MS = 10_000
const MARK = '#search-path#'
/** Profiles that start tmux leave it out inside of one. */
const INSIDE_TMUX = { TMUX: 'none' }

/** Returns the search path of the user's terminal; null when the shell doesn't tell. */
export async function askShell(env = profileEnvironment(), timeoutMs = TIMEOUT_MS): Promise<string | null> {
  // Through `sh`, since each shell has its own syntax for lists. Profiles print texts of their own.
  const question = `/bin/sh -c 'echo "${MARK}$PATH${MARK}"'`
  const options = { cwd: homedir(), env: { ...env, ...INSIDE_TMUX }, timeoutMs }
  const { stdout } = await runProgram(userShell(env), ['-ilc', question], options)
  return new RegExp(`${MARK}(.+)${MARK}`).exec(stdout)?.[1] ?? null
}

let complete: Promise<void> = Promise.resolve()

/** Resolves when programs are found as in the user's terminal. The window doesn't wait for it, the agents do. */
export const searchPathComplete = () => complete

/**
 * Completes the app's own search path, which all its programs inherit. An app that is started from the desktop gets only
 * the system's folders, and its agents would miss the user's tools or run other versions.
 */
export function completeSearchPath() {
  if (process.platform === 'win32') return
  const use = (...paths: (string | undefined)[]) => {
    process.env.PATH = withBinPath({ PATH: paths.filter(Boolean).join(':') }).PATH
  }
  const given = process.env.PATH
  use(given)
  if (isatty(0)) return
  complete = askShell().then((found) => (found ? use(found, given) : undefined))
}
