// Starts the app on this machine: sets up what is missing, builds, opens the sample shop, and runs the main process.
// -- --no-open keeps the window closed; -- --debug-port N lets browser tools attach to every view;
// -- --own-agents uses the user's own agents and logins on the sample shop; -- --no-build starts the last build.
import { existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { findChromium, giveUp, root, setUp } from './setup.mjs'

const electron = setUp({ electron: true })
const { buildAll } = await import('./build.mjs')
if (!process.argv.includes('--no-build'))
  await buildAll().catch((error) => giveUp(`앱을 빌드하지 못했어요.\n${error.message}`))
const { childProcesses } = await import('../dist/base/child-processes.js')
const { lockInstance } = await import('../dist/shell/chromium/instance-lock.js')
const { loadConfig } = await import('../dist/main/config.js')
const { defaultUserDataDir } = await import('../dist/base/user-data-dir.js')
const { prepareUserDataDir } = await import('../dist/main/open-platform.js')
const { makeOnboardingState } = await import('../dist/setup/onboarding-store.js')
const { readJsonFile } = await import('../dist/base/atomic-file.js')

const startedByNpm = Boolean(process.env.npm_lifecycle_event)
const configFolder = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
const env = { ...process.env }
const values = process.argv.slice(2)
const hasOwnAgents = values.includes('--own-agents')

/** The user's files, logins and keys stay out of the sample. */
function useSampleHome(agentEnv) {
  const kept = [
    'DISPLAY',
    'WAYLAND_DISPLAY',
    'XAUTHORITY',
    'XDG_RUNTIME_DIR',
    'DBUS_SESSION_BUS_ADDRESS',
    'TERM',
    'SHELL',
    'WRENFIELD_CHROMIUM',
    'DESKTOP_UPDATE_URL',
    // Where Windows and its programs are.
    'SYSTEMROOT',
    'SYSTEMDRIVE',
    'WINDIR',
    'PROGRAMFILES',
    'PROGRAMDATA',
    'COMSPEC',
    'PATHEXT',
  ]
  for (const name of Object.keys(env)) if (!kept.includes(name.toUpperCase())) delete env[name]
  // The sample's home has no keychain, and macOS would offer to reset the user's own.
  if (process.platform === 'darwin') values.push('--use-mock-keychain')
  const temporary = childProcesses.makeTemporaryFolder('wfd-').path
  Object.assign(env, agentEnv, {
    TMPDIR: temporary,
    TEMP: temporary,
    TMP: temporary,
    CLAUDE_CODE_TMPDIR: temporary,
  })
}

/** Starts the sample's servers. Resolves with what they print: their addresses. */
async function startServers(folder) {
  const sample = childProcesses.start(process.execPath, [join(root, 'dist/sample/serve.js'), folder], {
    stdio: ['pipe', 'pipe', 'inherit'],
    // Windows may spell these names otherwise: `process.env` finds them all the same, its copy doesn't.
    env: { PATH: process.env.PATH, SystemRoot: process.env.SystemRoot },
  })
  return new Promise((resolve) => {
    createInterface({ input: sample.stdout })
      .once('line', resolve)
      .once('close', () => resolve(null))
  })
}

/** The sample has a data folder of its own. */
async function startSample() {
  const folder =
    env.WRENFIELD_USER_DATA_DIR || join(configFolder, hasOwnAgents ? 'wrenfield-sample-own-agents' : 'wrenfield-sample')
  try {
    prepareUserDataDir(folder)
  } catch (error) {
    giveUp(error.message)
  }
  // The sample has its own shop and agents, so it needs no onboarding.
  const sampleFolder = join(folder, 'sample')
  if (!existsSync(sampleFolder)) makeOnboardingState(folder).complete()
  mkdirSync(sampleFolder, { recursive: true, mode: 0o700 })
  // A second start only shows the first one's window. Servers of its own would take the agents' settings over.
  const lock = await lockInstance(sampleFolder)
  let addresses = lock.answer
  if (lock.isHeld) {
    const { prepareSampleVideo } = await import('../dist/sample/video/prepare-video.js')
    prepareSampleVideo(folder)
    addresses = await startServers(sampleFolder)
    if (!addresses) giveUp('샘플 쇼핑몰을 열지 못했어요.')
    lock.follow(addresses, () => {})
  } else if (!addresses) {
    giveUp('렌필드를 이미 시작하고 있어요. 창이 열릴 때까지 잠시 기다려 주세요.')
  }
  const { shopUrl, workSiteUrl, trustedKey, agentEnv } = JSON.parse(addresses)
  values.push(`--ignore-certificate-errors-spki-list=${trustedKey}`)
  if (!hasOwnAgents) useSampleHome(agentEnv)
  Object.assign(env, {
    WRENFIELD_USER_DATA_DIR: folder,
    WRENFIELD_URL: shopUrl,
    WRENFIELD_MCP_URL: `${shopUrl}/mcp`,
    TALVERN_URL: shopUrl,
    WRENFIELD_SEARCH_ORIGIN: workSiteUrl,
    WRENFIELD_CAFE24_LOGIN_URL: `${workSiteUrl}/Shop/`,
  })
  console.log(`샘플 쇼핑몰 ${shopUrl}`)
}

/** The user has named a shop: in the environment, or in config.json. */
function hasShop() {
  try {
    const folder = env.WRENFIELD_USER_DATA_DIR || defaultUserDataDir(env)
    // It names mistakes in the file.
    loadConfig(folder, env)
    return Boolean(env.WRENFIELD_URL || readJsonFile(join(folder, 'config.json')).value?.wrenfieldUrl)
  } catch (error) {
    return giveUp(error.message)
  }
}

// The sample's environment lacks the variables that locate installed programs.
if (!electron) env.WRENFIELD_CHROMIUM = findChromium()
if (hasOwnAgents || !hasShop()) await startSample()
console.log('끝내려면 Ctrl+C')

if (electron) {
  const app = childProcesses.start(electron, [root, ...values], { stdio: 'inherit', env })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => app.kill(signal))
  app.once('error', (error) =>
    giveUp(`Electron을 시작하지 못했어요. node_modules 폴더를 지우고 다시 실행해 주세요. (${error.message})`),
  )
  app.once('exit', async (code) => {
    await childProcesses.endAll()
    process.exit(code ?? 1)
  })
} else {
  // The app runs in this process, so that they exit together.
  for (const name of Object.keys(process.env)) if (!(name in env)) delete process.env[name]
  Object.assign(process.env, env)
  // A killed npm can't forward the signal.
  const parent = process.ppid
  if (startedByNpm) {
    setInterval(() => process.ppid !== parent && process.kill(process.pid, 'SIGTERM'), 1_000).unref()
  }
  process.argv = [process.execPath, join(root, 'dist/main/main.js'), ...values]
  await import('../dist/main/main.js')
}
