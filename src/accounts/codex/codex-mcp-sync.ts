import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, realpathSync, statSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { renameFile } from '../../base/rename-file.js'
import { waitForChildExit } from '../../base/wait-for-child-exit.js'
import { LONGEST_START_MS, spawnCodexRpc } from '../../drivers/codex/codex-rpc.js'
import type { Environment } from '../../sessions/child-environment.js'
import { FIGMA_MCP_URL, FIGMA_SERVER_NAME, isFigmaMcpUrl } from '../../sessions/figma-mcp.js'
import { fieldsOf, isRecord } from '../../shared/read-value.js'
import { SCREEN_SERVER, SHOP_SERVER } from '../../shared/transcript/tool-titles.js'

/** The `code` of an error that is caused by the executable, not by the settings file. */
export const CODEX_START_FAILED = 'codex_start_failed'
/** Every session adds these by itself. */
const APP_SERVERS = [SHOP_SERVER, SCREEN_SERVER]
const LOCK_FOLDER = 'mcp-oauth-locks'

/** Sends one request to a short-lived Codex app server whose home is in `env`. */
export async function configRequest(command: string, env: Environment, method: string, params: object) {
  const rpc = spawnCodexRpc({ command, env, cwd: env.CODEX_HOME, requestTimeoutMs: LONGEST_START_MS })
  try {
    await rpc.request('initialize', { clientInfo: { name: 'wrenfield-settings', version: '1.0.0' } })
    rpc.notify('initialized')
    return await rpc.request<unknown>(method, params)
  } catch (cause) {
    // Only the server's own error answers have this field.
    if ('data' in fieldsOf(cause)) {
      throw new Error('MCP 설정을 처리하지 못했어요. Codex 설정 파일을 확인해 주세요.', { cause })
    }
    const { pid, exitCode, signalCode } = rpc.child
    const hasEnded = (exitCode ?? signalCode) !== null
    const ended = hasEnded ? 'Codex 설정 도구가 종료됐어요.' : 'MCP 설정 확인 시간이 초과됐어요.'
    throw Object.assign(new Error(pid ? ended : 'Codex 설정 도구를 실행하지 못했어요.'), { code: CODEX_START_FAILED })
  } finally {
    rpc.close()
    // `close` kills a child that doesn't exit by itself.
    await waitForChildExit(rpc.child, 0)
  }
}

/** Codex reports unset fields as null, and refuses null when it writes. */
function withoutNulls(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNulls)
  if (!isRecord(value)) return value
  const set = Object.entries(value).filter(([, member]) => member !== null)
  return Object.fromEntries(set.map(([name, member]) => [name, withoutNulls(member)]))
}

/** Returns the user's own servers, with Figma's official one added and enabled. */
function serversForApp(personal: unknown) {
  const servers = fieldsOf(withoutNulls(personal))
  for (const name of APP_SERVERS) delete servers[name]
  const official = Object.values(servers)
    .map(fieldsOf)
    .filter(({ url }) => isFigmaMcpUrl(url))
  for (const server of official) delete server.enabled
  if (official.length) return servers
  return { ...servers, [FIGMA_SERVER_NAME in servers ? 'figma-remote' : FIGMA_SERVER_NAME]: { url: FIGMA_MCP_URL } }
}

const isSameFolder = (one: string, other: string) =>
  existsSync(one) && existsSync(other) && realpathSync(one) === realpathSync(other)

function hasSameSettings(...homes: [string, string]) {
  const [one, other] = homes.map((home) => statSync(join(home, 'config.toml'), { throwIfNoEntry: false, bigint: true }))
  if (one && other) return one.dev === other.dev && one.ino === other.ino
  return homes[0] === homes[1] || isSameFolder(...homes)
}

/** Prevents the app and the personal tool from refreshing the same MCP token at the same time. */
function shareLockFolder(appHome: string, personalHome: string) {
  const [own, personal] = [join(appHome, LOCK_FOLDER), join(personalHome, LOCK_FOLDER)]
  mkdirSync(personal, { recursive: true, mode: 0o700 })
  if (isSameFolder(own, personal)) return
  if (lstatSync(own, { throwIfNoEntry: false })) renameFile(own, `${own}.before-auto-${randomUUID()}`)
  // Windows allows other links to folders in developer mode only.
  symlinkSync(personal, own, 'junction')
}

/**
 * Copies the MCP servers of the user's own Codex into the profile that `env` names. Personal settings are only read.
 */
export async function syncInstalledCodexMcp(command: string, env: Environment, personalFolder: string) {
  const appHome = resolve(env.CODEX_HOME ?? personalFolder)
  const personalHome = resolve(personalFolder)
  if (hasSameSettings(appHome, personalHome)) return
  const ask = (home: string, method: string, params: object) =>
    configRequest(command, { ...env, CODEX_HOME: home }, method, params)
  const write = (keyPath: string, value: unknown) =>
    ask(appHome, 'config/value/write', { keyPath, value, mergeStrategy: 'replace' })

  const hasPersonal = existsSync(personalHome)
  const read = hasPersonal ? await ask(personalHome, 'config/read', { includeLayers: false }) : null
  const { mcp_servers: servers, mcp_oauth_credentials_store: store } = fieldsOf(fieldsOf(read).config)
  await write('mcp_servers', serversForApp(servers))
  await write('mcp_oauth_credentials_store', store ?? 'auto')
  if (process.platform !== 'win32' && store !== 'file' && hasPersonal) shareLockFolder(appHome, personalHome)
}
