// The proxy program: one for each task, started by the app, gone when its standard input ends.
import { createInterface } from 'node:readline'
import { createProxy } from './create-proxy.js'
import { serveHttp } from './serve-http.js'
import { readProxySettings } from './settings.js'

const settings = readProxySettings(process.env)
const proxy = createProxy(settings)
process.stdin.once('end', () => process.exit(0))

if (settings.port === null) {
  createInterface({ input: process.stdin }).on('line', async (line) => {
    let message: unknown
    try {
      message = JSON.parse(line)
    } catch {
      return
    }
    const reply = await proxy.handle(message)
    if (reply) process.stdout.write(`${JSON.stringify(reply)}\n`)
  })
} else {
  process.stdin.resume()
  const port = await serveHttp(proxy, { port: settings.port, secret: settings.secret })
  process.stdout.write(`PROXY_LISTENING ${port}\n`)
}
