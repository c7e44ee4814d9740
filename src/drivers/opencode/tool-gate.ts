import { randomBytes } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { closeAtOnce, isSameSecret, KEEP_CONNECTIONS, listenOnLoopback, readBody } from '../../base/loopback.js'
import { TOOL_REFUSED } from '../../sessions/permissions.js'
import { fieldsOf, nonEmptyOr, parseJson, textOr } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'

const MAX_BODY_BYTES = 64 * 1024 * 1024
/** OpenCode would give up a request on which nothing arrives, and the user may take her time. */
const ALIVE_MS = 10_000
/** The calls of subagents are never reported. */
const REPORT_MS = 1_000

const KINDS: Record<string, string> = {
  bash: 'execute',
  read: 'read',
  glob: 'search',
  grep: 'search',
  list: 'search',
  write: 'edit',
  edit: 'edit',
  multiedit: 'edit',
  patch: 'edit',
  apply_patch: 'edit',
  webfetch: 'fetch',
  websearch: 'fetch',
  codesearch: 'fetch',
  task: 'think',
}

/** Describes a call of OpenCode, as its plugins see it, to the session's policy. */
export function toolCallOf({ tool, args, callID }: Record<string, unknown>): PendingToolCall {
  const name = textOr(tool, '')
  const { filePath, path, patchText } = fieldsOf(args)
  const patched = [...textOr(patchText, '').matchAll(/^\*\*\* (?:(?:Add|Update|Delete) File|Move to): (.+)$/gm)]
  const paths = [nonEmptyOr(filePath, nonEmptyOr(path, '')), ...patched.map(([, file = '']) => file.trim())]
  return {
    toolCallId: textOr(callID, ''),
    title: name,
    kind: Object.hasOwn(KINDS, name) ? KINDS[name]! : 'other',
    status: 'pending',
    rawInput: args,
    locations: paths.filter(Boolean).map((path) => ({ path })),
  }
}

/** OpenCode's permission rules don't reach its subagents, and the user's own settings come before them. */
const pluginCode = (url: string, secret: string) => `
const ask = async (call) => {
  const response = await fetch(${JSON.stringify(url)}, {
    method: 'POST',
    headers: { authorization: ${JSON.stringify(secret)} },
    body: JSON.stringify(call),
    timeout: false,
  })
  return response.json()
}
export const WrenfieldToolGate = async () => {
  await ask({})
  return {
    'tool.execute.before': async ({ tool, callID }, { args }) => {
      const { refusal } = await ask({ tool, callID, args })
      if (refusal) throw new Error(refusal)
    },
  }
}
`

/** Has OpenCode ask before every tool call, through a plugin that it loads at its start. */
export async function createToolGate(allows: (toolCall: PendingToolCall) => Promise<boolean>) {
  const secret = randomBytes(24).toString('hex')
  let isLoaded = false
  const reports = new EventEmitter()
  const reported = new Set<string>()

  async function answer(request: IncomingMessage): Promise<object> {
    const call = fieldsOf(parseJson(await readBody(request, MAX_BODY_BYTES)))
    isLoaded = true
    return call.tool === undefined || (await allows(toolCallOf(call))) ? {} : { refusal: TOOL_REFUSED }
  }

  const server = createServer(KEEP_CONNECTIONS, (request, response) => {
    if (!isSameSecret(request.headers.authorization ?? '', secret)) return void response.writeHead(401).end()
    response.writeHead(200, { 'content-type': 'application/json' })
    // White space before the answer.
    const timer = setInterval(() => response.write(' '), ALIVE_MS).unref()
    answer(request)
      .catch(() => ({ refusal: TOOL_REFUSED }))
      .then((result) => response.end(JSON.stringify(result)))
      .finally(() => clearInterval(timer))
  })
  const url = `http://127.0.0.1:${await listenOnLoopback(server)}/`
  // A file of its own: OpenCode can't read the app's packed ones.
  const folder = await mkdtemp(join(tmpdir(), 'wrenfield-opencode-'))
  const file = join(folder, 'tool-gate.js')
  await writeFile(file, pluginCode(url, secret), { mode: 0o600 })

  return {
    plugin: pathToFileURL(file).href,
    /** Whether OpenCode has loaded the plugin. Otherwise it doesn't ask. */
    isLoaded: () => isLoaded,
    /** Called when OpenCode has reported a tool call, and so all that its model has written before. */
    reported(id: string) {
      reported.add(id)
      reports.emit(`call ${id}`)
    },
    /** OpenCode asks sooner than it reports. A card that didn't wait would stand above the words that lead to it. */
    async untilReported(id: string) {
      if (!reported.has(id))
        await once(reports, `call ${id}`, { signal: AbortSignal.timeout(REPORT_MS) }).catch(() => {})
    },
    async dispose() {
      await Promise.all([closeAtOnce(server), rm(folder, { recursive: true, force: true })])
    },
  }
}

export type ToolGate = Awaited<ReturnType<typeof createToolGate>>
