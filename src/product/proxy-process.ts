import type { ChildProcess } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { type ChildProcesses, childProcesses } from '../base/child-processes.js'
import type { McpServerEntry } from '../shared/sessions.js'

const START_MS = 5_000
/** The first line that the proxy writes: its port. */
const LISTENING = /^PROXY_LISTENING (\d+)$/m

export interface ProxyFiles {
  mcpUrl: string
  tokenFile: string
  shopFile: string
  logFile: string
  /** The built program. */
  script?: string
}

/** Runs the proxy program of one task: starts it when it is first needed, and again after it has gone. */
export function createProxyProcess(
  {
    mcpUrl,
    tokenFile,
    shopFile,
    logFile,
    script = fileURLToPath(new URL('./proxy/mcp-proxy.js', import.meta.url)),
  }: ProxyFiles,
  { start, end }: Pick<ChildProcesses, 'start' | 'end'> = childProcesses,
) {
  let running: { child: ChildProcess; entry: Promise<McpServerEntry> } | null = null

  function launch() {
    const secret = randomBytes(24).toString('hex')
    const child = start(process.execPath, [script], {
      stdio: 'pipe',
      env: {
        ...process.env,
        // The app's own program runs scripts when it is asked like this.
        ELECTRON_RUN_AS_NODE: '1',
        WRENFIELD_MCP_URL: mcpUrl,
        WRENFIELD_PROXY_TOKEN_FILE: tokenFile,
        WRENFIELD_PROXY_SHOP_FILE: shopFile,
        WRENFIELD_PROXY_LOG: logFile,
        WRENFIELD_PROXY_HTTP_PORT: '0',
        WRENFIELD_PROXY_SECRET: secret,
      },
    })
    // It may end while it is told something.
    child.stdin!.on('error', () => {})
    child.stderr!.on('data', (text) => console.warn('[mcp-proxy]', String(text).trimEnd()))

    const entry = new Promise<McpServerEntry>((resolve, reject) => {
      let output = ''
      const timer = setTimeout(() => reject(new Error('렌필드 프록시가 5초 안에 뜨지 않았어요.')), START_MS)
      child.stdout!.on('data', (text) => {
        output = (output + text).slice(0, 1_000)
        const port = LISTENING.exec(output)?.[1]
        if (!port) return
        clearTimeout(timer)
        const headers = [{ name: 'Authorization', value: `Bearer ${secret}` }]
        resolve({ name: 'wrenfield', type: 'http', url: `http://127.0.0.1:${port}/mcp`, headers })
      })
      const fail = (error: Error) => {
        clearTimeout(timer)
        reject(error)
      }
      child.once('error', fail)
      child.once('exit', () => fail(new Error('렌필드 프록시가 바로 끝났어요. 앱을 다시 시작해 주세요.')))
    })
    const started = { child, entry }
    const forget = () => {
      if (running === started) running = null
    }
    child.once('exit', forget)
    entry.catch(() => {
      forget()
      void end(child)
    })
    return started
  }

  return {
    /** How an agent session reaches the proxy. A running proxy is used again. */
    start(): Promise<McpServerEntry> {
      running ??= launch()
      return running.entry
    },

    /** The user asks the agent for something new: what the tools read before doesn't count any more. */
    forgetReadings() {
      running?.child.stdin?.write('\n')
    },

    async stop() {
      const child = running?.child
      running = null
      if (child) await end(child)
    },
  }
}

export type ProxyProcess = ReturnType<typeof createProxyProcess>
