// An agent for tests. `script.json` in its folder defines its capabilities and turns; `requests.jsonl` records the
// requests that it receives. Started with a port, it is the free engine with its local service.
import { appendFileSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'

if (process.argv.includes('--version')) {
  console.log('1.0.0')
  process.exit()
}

const {
  init = {},
  options = [],
  turns = {},
  refuses = {},
  deaf = false,
  models,
  lookupMs = 0,
} = JSON.parse(readFileSync('script.json', 'utf8'))
const sessionId = 'session-1'
let status = { type: 'idle' }
let running = null
let plugin
let lastRequest = 1000
const asked = new Map()

const note = (method, params) => appendFileSync('requests.jsonl', `${JSON.stringify({ method, params })}\n`)
const write = (message) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
const update = (change) => write({ method: 'session/update', params: { sessionId, update: change } })
const currentModel = () => options.find(({ id }) => id === 'model')?.currentValue

const steps = {
  /** A piece of an answer; its message may be one that the engine writes for itself. */
  say: ([messageId, text]) =>
    update({ sessionUpdate: 'agent_message_chunk', messageId, content: { type: 'text', text } }),
  update,
  status: (next) => {
    status = next
  },
  wait,
  /** Calls one of the app's hooks, as OpenCode does. */
  async hook([name, input, output]) {
    const [file] = JSON.parse(process.env.OPENCODE_CONFIG_CONTENT).plugin
    plugin ??= Object.values(await import(file))[0]()
    return (await plugin)[name](input, output)
  },
  /** A message of the model has begun, or has changed. */
  async message(change) {
    const info = { role: 'assistant', sessionID: sessionId, mode: 'build', time: {}, ...change }
    await steps.hook(['event', { event: { type: 'message.updated', properties: { info } } }])
    // It waits for the message to arrive.
    await steps.hook(['chat.params', { sessionID: sessionId, agent: 'title' }])
  },
  /** Requests a permission and answers with the response. */
  ask: async (options) => {
    const id = ++lastRequest
    const answer = new Promise((resolve) => asked.set(id, resolve))
    const toolCall = { toolCallId: 'call-1', title: 'ls', kind: 'execute', status: 'pending', rawInput: {} }
    write({ id, method: 'session/request_permission', params: { sessionId, toolCall, options } })
    steps.say(['answer', JSON.stringify(await answer)])
  },
}

async function play(list = []) {
  for (const step of list) for (const [name, value] of Object.entries(step)) await steps[name]?.(value)
}

async function prompt(id) {
  const { steps: list, error, hangs, afterStop } = turns[currentModel()] ?? turns.any ?? {}
  const stopped = new Promise((resolve) => {
    running = async () => {
      await play(afterStop)
      resolve()
    }
  })
  await play(list)
  if (hangs) await stopped
  running = null
  write({
    id,
    ...(error
      ? { error: { code: -32603, message: error } }
      : { result: { stopReason: hangs ? 'cancelled' : 'end_turn' } }),
  })
}

function setOption({ configId, value }) {
  const option = options.find(({ id }) => id === configId)
  if (option) option.currentValue = value
  return { configOptions: options }
}

const answers = {
  initialize: () => ({ protocolVersion: 1, ...init }),
  'session/new': () => ({ sessionId, configOptions: options }),
  'session/load': () => {
    steps.say(['old', '지난 대화'])
    return { configOptions: options }
  },
  'session/set_config_option': setOption,
  '_session/steering': () => ({ outcome: 'steered' }),
}

createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params, result } = JSON.parse(line)
  if (!method) return asked.get(id)?.(result)
  note(method, params)
  if (method === 'session/cancel') return deaf || running?.()
  if (method === 'session/prompt') return prompt(id)
  const refusal = refuses[method]?.shift()
  write({ id, ...(refusal ? { error: { code: -32603, message: refusal } } : { result: answers[method](params) }) })
})
if (deaf) process.on('SIGTERM', () => {})

const port = Number(process.argv[process.argv.indexOf('--port') + 1])
if (port) {
  const { OPENCODE_SERVER_USERNAME: user, OPENCODE_SERVER_PASSWORD: password } = process.env
  const login = `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`
  const free = { cost: { input: 0, output: 0 }, status: 'active' }
  const service = {
    '/provider': () => ({
      all: [{ id: 'opencode', models: models ?? { 'big-pickle': free, 'mimo-v2.5-free': free } }],
    }),
    '/session/status': () => ({ [sessionId]: status }),
  }
  createServer(async ({ url, headers }, response) => {
    const { pathname } = new URL(url, 'http://engine')
    note('GET', pathname)
    const messageId = /\/message\/(.+)$/.exec(pathname)?.[1]
    if (messageId) await wait(lookupMs)
    const agent = messageId?.startsWith('own') ? 'compaction' : 'build'
    const body = service[pathname]?.() ?? { info: { role: 'assistant', agent } }
    response.writeHead(headers.authorization === login ? 200 : 401, { 'content-type': 'application/json' })
    response.end(JSON.stringify(body))
  }).listen(port, '127.0.0.1')
}
