// The proxy program: one for each task, started by the app. It exits when its standard input ends.

import { EventEmitter, once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { singleFlight } from '../../base/single-flight.js'
import { useSystemNetwork } from '../../base/system-network.js'
import { parseJson } from '../../shared/read-value.js'
import { createProxy } from './create-proxy.js'
import { serveHttp } from './serve-http.js'
import { readProxySettings } from './settings.js'

/** How long to wait for the system's proxy rules, which are missing when the program is started by hand. */
const ROUTE_MS = 5_000

const settings = readProxySettings(process.env)
const app = new EventEmitter()
const renewToken = singleFlight(async () => {
  // Only the app gives a secret, and answers.
  if (settings.secret === null) return false
  process.stdout.write('TOKEN_REFUSED\n')
  const [answer] = await once(app, 'renewal')
  return answer === 'true'
})
const proxy = createProxy(settings, process.env, renewToken)
process.stdin.once('end', () => process.exit(0))

/** Newer versions of Node's `readline` also end a line at U+2028, which the user's words may contain. */
function onLine(listener: (line: string) => void) {
  let rest = ''
  process.stdin.setEncoding('utf8').on('data', (text) => {
    const lines = (rest + text).split('\n')
    rest = lines.pop()!
    for (const line of lines) listener(line)
  })
}

async function answerLine(line: string) {
  const message = parseJson(line)
  if (message === undefined) return
  const reply = await proxy.handle(message)
  if (reply) process.stdout.write(`${JSON.stringify(reply)}\n`)
}

if (settings.port === null) onLine(answerLine)
else {
  // One line contains the system's proxies for the shop's server, and one answers each refused token. Each other one
  // reports a request of the user to the agent.
  const route = new Promise<string>((resolve) => {
    onLine((line) => {
      if (line.startsWith('ROUTE ')) resolve(line.slice('ROUTE '.length))
      else if (line.startsWith('RENEWED ')) app.emit('renewal', line.slice('RENEWED '.length))
      else proxy.clearReadCache()
    })
  })
  useSystemNetwork(() => Promise.race([route, delay(ROUTE_MS, 'DIRECT')]))
  const port = await serveHttp(proxy, { port: settings.port, secret: settings.secret })
  process.stdout.write(`PROXY_LISTENING ${port}\n`)
}
