import { randomBytes } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { prepareAgentHomes } from './model/agent-homes.js'
import { startSampleModel } from './model/server.js'
import { prepareSampleRepository } from './prepare-repository.js'
import { startSampleShop } from './shop/server.js'

// Page storage belongs to an origin, so the shop reuses its port if possible.
const PORTS = { shop: 47_310, model: 47_320, workSite: 47_330 }

/** What `npm start` reads from the first line. */
interface SampleAddresses {
  shopUrl: string
  /** The Cafe24-like admin and the search page. */
  workSiteUrl: string
  /** The key of the certificate that the outside login service has made for itself. */
  trustedKey: string
  agentEnv: Record<string, string>
}

async function atPort<Server>(port: number, start: (port: number) => Promise<Server>): Promise<Server> {
  return start(port).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE' && error.code !== 'EACCES') throw error
    return start(0)
  })
}

/** A login outlives a restart when the same key signs it. */
function keptKey(folder: string) {
  const path = join(folder, 'session-key')
  if (existsSync(path)) return readFileSync(path, 'utf8')
  const key = randomBytes(32).toString('hex')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  writeFileSync(path, key, { mode: 0o600 })
  return key
}

const folder = process.argv[2]
if (!folder) throw new Error('a folder for the sample is needed')
const sessionKey = keptKey(folder)
const [shop, model] = await Promise.all([
  atPort(PORTS.shop, (port) =>
    startSampleShop({ port, sessionKey, workSitePort: PORTS.workSite, folder: join(folder, 'shops') }),
  ),
  atPort(PORTS.model, (port) => startSampleModel({ port, keepsRequests: false })),
])
const { env } = prepareAgentHomes(join(folder, 'home'), model.url)
// A picture and a table, to attach to a message.
cpSync(fileURLToPath(new URL('./home', import.meta.url)), join(folder, 'home'), {
  recursive: true,
  force: false,
  // Without a filter, some versions of Node on Windows fail at folders with Korean names.
  filter: () => true,
})
prepareSampleRepository(join(folder, 'home'))
const addresses: SampleAddresses = {
  shopUrl: shop.url,
  workSiteUrl: shop.workSite.url,
  trustedKey: shop.provider.fingerprint,
  agentEnv: env,
}
console.log(JSON.stringify(addresses))

// Exits with the process that has started it.
process.stdin.resume()
process.stdin.once('end', () => process.exit(0))
