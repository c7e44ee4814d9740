import { randomBytes } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { closeAtOnce, isSameSecret, KEEP_CONNECTIONS, listenOnLoopback, readBody } from '../../base/loopback.js'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { TOOL_REFUSED } from '../../sessions/permissions.js'
import { fieldsOf, nonEmptyOr, parseJson, textOr } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'
import { type AnswerInfo, createAnswerLog } from './answer-log.js'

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

export const kindOf = (tool: string) => (Object.hasOwn(KINDS, tool) ? KINDS[tool]! : 'other')

/** Describes a call of OpenCode, as its plugins see it, to the session's policy. */
export function toolCallOf({ tool, args, callID }: Record<string, unknown>): PendingToolCall {
  const name = textOr(tool, '')
  const { filePath, path, patchText } = fieldsOf(args)
  const patched = [...textOr(patchText, '').matchAll(/^\*\*\* (?:(?:Add|Update|Delete) File|Move to): (.+)$/gm)]
  const paths = [nonEmptyOr(filePath, nonEmptyOr(path, '')), ...patched.map(([, file = '']) => file.trim())]
  return {
    toolCallId: textOr(callID, ''),
    title: name,
    kind: kindOf(name),
    status: 'pending',
    rawInput: args,
    locations: paths.filter(Boolean).map((path) => ({ path })),
  }
}

/**
 * OpenCode's permission rules don't reach its subagents, and the user's own settings come before them. Only a plugin sees
 * the model's messages before their first word, and can keep OpenCode from sending the next request.
 */
const pluginCode = (url: string, secret: string) => `
const ask = async (record) => {
  const response = await fetch(${JSON.stringify(url)}, {
    method: 'POST',
    headers: { authorization: ${JSON.stringify(secret)} },
    body: JSON.stringify(record),
    timeout: false,
  })
  return response.json()
}
let last
const askInOrder = (record) => (last = Promise.resolve(last).then(() => ask(record)).catch(() => ({})))
export const WrenfieldToolGate = async () => {
  await ask({})
  return {
    'tool.execute.before': async ({ tool, callID, sessionID }, { args }) => {
      const { refusal } = await ask({ tool, callID, sessionID, args })
      if (refusal) throw new Error(refusal)
    },
    event: async ({ event: { type, properties } }) => {
      if (type === 'message.updated' && properties.info.role === 'assistant') askInOrder({ message: properties.info })
    },
    'chat.params': async ({ agent, sessionID }) => {
      const { refusal, isStopped } = await askInOrder({ agent, sessionID })
      if (isStopped) await new Promise(() => {})
      if (refusal) throw new Error(refusal)
    },
    'experimental.compaction.autocontinue': async ({ sessionID }, output) => {
      const { isAnswered } = await askInOrder({ sessionID })
      if (isAnswered) output.enabled = false
    },
  }
}
`

interface GateOwner extends Pick<AgentSessionOptions, 'mustAsk' | 'mayChange'> {
  sessionId(): string | null
  allows(toolCall: PendingToolCall): Promise<boolean>
  /** Called before each request to the model. */
  onRequest(): void
  /** Stops the turn, and ends it with this error. */
  giveUp(error: Error): void
}

/** Has OpenCode ask before every tool call and every request, through a plugin that it loads at its start. */
export async function createToolGate({ mustAsk, mayChange, sessionId, allows, onRequest, giveUp }: GateOwner) {
  const secret = randomBytes(24).toString('hex')
  let isLoaded = false
  const answers = createAnswerLog()
  const reports = new EventEmitter()
  const reported = new Set<string>()

  async function answer(request: IncomingMessage): Promise<object> {
    const record = fieldsOf(parseJson(await readBody(request, MAX_BODY_BYTES)))
    isLoaded = true
    const session = textOr(record.sessionID, '')
    if (record.tool !== undefined) {
      const call = toolCallOf(record)
      answers.noteCall(session, mayChange?.(call) ?? false)
      return !mustAsk?.(call) || (await allows(call)) ? {} : { refusal: TOOL_REFUSED }
    }
    if (record.message) answers.note(record.message as AnswerInfo)
    const refusal = answers.request(session, textOr(record.agent, ''))
    // A subagent's result is what it says last, so it goes on after its summary.
    if (session !== sessionId()) return { refusal }
    onRequest()
    // The model still knows the calls of a stopped answer, but not those of a failed one.
    if (refusal) giveUp(new Error(refusal))
    return { isStopped: refusal !== undefined, isAnswered: answers.result(session) !== null }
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
    answers,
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
