import type { ChildProcess } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { type ChildProcesses, childProcesses } from '../base/child-processes.js'
import { proxyRulesFor } from '../base/system-network.js'
import { fieldsOf } from '../shared/read-value.js'
import type { McpServerEntry } from '../shared/sessions.js'
import { type CallWords, DESCRIBE } from './proxy/call-words.js'

/** A virus scanner may read a new program first. */
const START_MS = 30_000
/** The proxy answers from memory. Without it a card shows the tool's own names. */
const DESCRIBE_MS = 3_000
/** A process that exits sooner is not restarted: the next one would exit too. */
const SHORTEST_LIFE_MS = 300
/** The first line that the proxy writes: its port. */
const LISTENING = /^PROXY_LISTENING (\d+)\n/m

/**
 * Each restarted process numbers its stored results from a higher start: a running session still has the old handles.
 */
const HANDLES_PER_PROCESS = 100_000

export interface ProxyFiles {
  mcpUrl: string
  tokenFile?: string
  shopFile?: string
  logFile?: string
  /** Further settings of the proxy. */
  env?: Record<string, string>
  /** The built program. */
  script?: string
  /** Called when the shop's server has refused the token. Resolves with true when the token file has a new one. */
  renewToken?: () => Promise<boolean>
}

/**
 * Runs the proxy program of one task, from the first `start`. Running sessions keep its address, so a process that
 * exits by itself is restarted on the same port.
 */
export function createProxyProcess(
  {
    mcpUrl,
    tokenFile,
    shopFile,
    logFile,
    env,
    renewToken = async () => false,
    script = fileURLToPath(new URL('./proxy/mcp-proxy.js', import.meta.url)),
  }: ProxyFiles,
  { start, end }: Pick<ChildProcesses, 'start' | 'end'> = childProcesses,
) {
  let running: { child: ChildProcess; entry: Promise<McpServerEntry> } | null = null
  /** The port and the secret that running sessions use. */
  let address: { port: string; secret: string } | null = null

  function launch(restarts = 0) {
    const startedAt = performance.now()
    let isListening = false
    const { port, secret } = address ?? { port: '0', secret: randomBytes(24).toString('hex') }
    const child = start(process.execPath, [script], {
      stdio: 'pipe',
      env: {
        ...process.env,
        ...env,
        // Makes the app's own program run a script.
        ELECTRON_RUN_AS_NODE: '1',
        WRENFIELD_MCP_URL: mcpUrl,
        WRENFIELD_PROXY_TOKEN_FILE: tokenFile,
        WRENFIELD_PROXY_SHOP_FILE: shopFile,
        WRENFIELD_PROXY_LOG: logFile,
        WRENFIELD_PROXY_HTTP_PORT: port,
        WRENFIELD_PROXY_SECRET: secret,
        WRENFIELD_PROXY_LAST_HANDLE: String(restarts * HANDLES_PER_PROCESS),
      },
    })
    // It may exit during a write.
    child.stdin!.on('error', () => {})
    // Only the app can query the system's proxy rules for the shop's server.
    void proxyRulesFor(new URL(mcpUrl)).then((rules) => child.stdin!.write(`ROUTE ${rules}\n`))
    child.stderr!.on('data', (text) => console.warn('[mcp-proxy]', String(text).trimEnd()))

    const entry = new Promise<McpServerEntry>((resolve, reject) => {
      let output = ''
      const timer = setTimeout(() => reject(new Error('렌필드 프록시가 30초 안에 뜨지 않았어요.')), START_MS)
      child.stdout!.on('data', (text) => {
        if (String(text).includes('TOKEN_REFUSED')) {
          void renewToken().then((isRenewed) => child.stdin!.write(`RENEWED ${isRenewed}\n`))
        }
        if (isListening) return
        output = (output + text).slice(0, 1_000)
        const found = LISTENING.exec(output)?.[1]
        if (!found) return
        clearTimeout(timer)
        isListening = true
        if (running === started) address = { port: found, secret }
        const headers = [{ name: 'Authorization', value: `Bearer ${secret}` }]
        resolve({ name: 'wrenfield', type: 'http', url: `http://127.0.0.1:${found}/mcp`, headers })
      })
      const fail = (error: Error) => {
        clearTimeout(timer)
        reject(error)
      }
      child.once('error', fail)
      child.once('exit', () => fail(new Error('렌필드 프록시가 바로 끝났어요. 앱을 다시 시작해 주세요.')))
    })
    const started = { child, entry }
    child.once('exit', () => {
      if (running !== started) return
      const isRestarted = isListening && performance.now() - startedAt > SHORTEST_LIFE_MS
      // Another program may use its port by now, so the next start gets a new one.
      if (!isRestarted) address = null
      running = isRestarted ? launch(restarts + 1) : null
    })
    entry.catch(() => {
      if (running === started) running = address = null
      void end(child)
    })
    return started
  }

  return {
    /** Returns the proxy's entry for an agent session. A running proxy is reused. */
    start(): Promise<McpServerEntry> {
      running ??= launch()
      return running.entry
    },

    /** Called before each request of the user: the tools' cached answers may be outdated. */
    clearReadCache() {
      running?.child.stdin?.write('\n')
    },

    /** Returns the words in which a card shows a call of the shop's tools; null when they aren't there in time. */
    async describe(call: { name: string; input: object }): Promise<CallWords | null> {
      const entry = await running?.entry
      if (!entry || !('url' in entry)) return null
      const response = await fetch(entry.url, {
        method: 'POST',
        headers: entry.headers.map(({ name, value }): [string, string] => [name, value]),
        body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: DESCRIBE, params: call }),
        signal: AbortSignal.timeout(DESCRIBE_MS),
      })
      return (fieldsOf(await response.json()).result ?? null) as CallWords | null
    },

    async stop() {
      const child = running?.child
      running = address = null
      if (child) await end(child)
    },
  }
}

export type ProxyProcess = ReturnType<typeof createProxyProcess>
