/*
 * Finds out whether OpenCode is signed in to Figma, and runs its login command, giving the caller
 * the address to open and a promise of the outcome. Each command goes through `run`, which limits
 * its time and gathers stdout and stderr alike. The state comes from the printed list of servers,
 * and from a stored file only when the list lacks Figma. `login` holds the login in progress,
 * which a newer login or `dispose` ends.
 */
import type { ChildProcess } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import { type ChildProcesses, childProcesses } from '../../base/child-processes.js'
import type { FigmaLogin, FigmaStatus } from '../../sessions/agent-session-options.js'
import { FIGMA_SERVER_NAME, isFigmaMcpUrl, LOGIN_TIMEOUT_MS } from '../../sessions/figma-mcp.js'
import type { AcpLaunch } from './opencode-launch.js'

const LISTING_LIMIT_MS = 20_000
const ADDRESS_WAIT_MS = 5_000
const RETRY_AFTER_MS = 1_500
/** How long to read on after a command's exit. A service that it leaves running may keep its output open. */
const LAST_OUTPUT_MS = 200

const FIGMA_LINE = new RegExp(`(^|\\s)${FIGMA_SERVER_NAME}\\s`)

/** Parses the state of the Figma server from OpenCode's list of servers; null if it isn't listed. */
export function readListing(output: string): 'connected' | 'needs-auth' | null {
  const line = stripVTControlCharacters(output)
    .split('\n')
    .find((text) => FIGMA_LINE.test(text))
  if (line === undefined) return null
  // A negative word outweighs 'connected': 'figma connected, then failed' still needs a login.
  return /\bconnected\b/i.test(line) && !/\b(needs|failed|disabled)\b/i.test(line) ? 'connected' : 'needs-auth'
}

/** Finds the login address. One at the end of the output is skipped: the next chunk may continue it. */
export function findLoginAddress(output: string): string | null {
  const addresses = stripVTControlCharacters(output).match(/https:\/\/[^\s"']+(?=[\s"'])/g) ?? []
  return (
    addresses.find((address) => {
      if (!URL.canParse(address) || isFigmaMcpUrl(address)) return false
      const { hostname } = new URL(address)
      // The leading dot keeps out a host such as `myfigma.com`.
      return hostname === 'figma.com' || hostname.endsWith('.figma.com')
    }) ?? null
  )
}

/** Signs the user's OpenCode in to Figma through its own commands. OpenCode stores the login itself. */
export function createFigmaConnector(
  { command, env }: Pick<AcpLaunch, 'command' | 'env'>,
  cwd: string,
  { start, end }: Pick<ChildProcesses, 'start' | 'end'> = childProcesses,
) {
  let login: ChildProcess | null = null
  let disposed = false

  function run(values: string[], longestMs: number, onOutput: (text: string) => void) {
    const child = start(command, values, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'] })
    for (const output of [child.stdout, child.stderr]) output?.setEncoding('utf8').on('data', onOutput)
    const limit = setTimeout(() => void end(child), longestMs)
    // The first event to arrive settles this. `error` covers a command that can't be started,
    // `close` comes once all output has been read, and the timer after `exit` covers output that
    // stays open. It never rejects; a null code counts as a failure.
    const ended = new Promise<number | null>((resolve) => {
      child.once('error', () => resolve(null))
      child.once('close', resolve)
      child.once('exit', (code) => setTimeout(resolve, LAST_OUTPUT_MS, code))
    })
    return { child, ended: ended.finally(() => clearTimeout(limit)) }
  }

  async function listStatus() {
    let output = ''
    await run(['mcp', 'list'], LISTING_LIMIT_MS, (text) => {
      output += text
    }).ended
    return readListing(output)
  }

  /** Reads the file where older versions store their logins. */
  async function storedStatus(): Promise<FigmaStatus> {
    const data = env.XDG_DATA_HOME || join(env.HOME || homedir(), '.local', 'share')
    try {
      const logins = JSON.parse(await readFile(join(data, 'opencode', 'mcp-auth.json'), 'utf8'))
      return logins[FIGMA_SERVER_NAME]?.tokens?.accessToken ? 'connected' : 'needs-auth'
    } catch {
      // A missing file and one that can't be parsed both mean that no login is stored.
      return 'needs-auth'
    }
  }

  const status = async (): Promise<FigmaStatus> => (await listStatus()) ?? (await storedStatus())

  async function startLogin(retried = false): Promise<FigmaLogin> {
    if ((await status()) === 'connected') return { authUrl: null, done: Promise.resolve(true) }
    // `dispose` may have run while the status was being read. A child started now would have
    // nobody left to end it.
    if (disposed) return { authUrl: null, browserOpened: true, done: Promise.resolve(false) }
    if (login) void end(login)

    let output = ''
    let authUrl: string | null = null
    let addressSeen = () => {}
    const address = new Promise<void>((resolve) => {
      addressSeen = resolve
    })
    const { child, ended } = run(['mcp', 'auth', FIGMA_SERVER_NAME], LOGIN_TIMEOUT_MS, (text) => {
      // Chunks are joined so that an address split between two of them is found whole. Only the
      // last 8,000 characters are kept.
      output = (output + text).slice(-8_000)
      authUrl ??= findLoginAddress(output)
      if (authUrl) addressSeen()
    })
    login = child
    const done = ended.then(async (code) => {
      // A newer login may have taken the place of this one already, and must stay tracked.
      if (login === child) login = null
      // Exit code 0 alone isn't enough: the status is read again to confirm the login.
      return code === 0 && (await status()) === 'connected'
    })

    // True only if the command ends with a failure before an address shows up or the wait is over.
    // After 5 seconds without either, the login carries on and may be returned without an address.
    const failedAtOnce = await Promise.race([
      ended.then((code) => code !== 0),
      address.then(() => false),
      wait(ADDRESS_WAIT_MS, false, { ref: false }),
    ])
    if (failedAtOnce && !retried && /not found/i.test(output)) {
      // The service that receives the login may still be starting.
      await wait(RETRY_AFTER_MS)
      return startLogin(true)
    }
    // The added newline lets an address at the very end of the output count, which is skipped
    // while more may follow.
    authUrl ??= findLoginAddress(`${output}\n`)
    if (failedAtOnce && !authUrl) throw new Error(`opencode mcp auth: ${stripVTControlCharacters(output).trim()}`)
    return { authUrl, browserOpened: true, done }
  }

  return {
    status,
    startLogin: () => startLogin(),
    dispose() {
      // Set first, so that a `startLogin` still waiting for the status or for its retry starts no
      // command.
      disposed = true
      if (login) void end(login)
      login = null
    },
  }
}
