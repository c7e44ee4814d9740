import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { withSystemProxy } from '../base/proxied-fetch.js'
import { useSystemNetwork } from '../base/system-network.js'
import { completeSearchPath } from '../sessions/search-path.js'
import { isWebAddress } from '../shared/web-rules.js'
import type { Shell } from '../shell/shell.js'
import { loadConfig } from './config.js'
import { ALREADY_OPEN, openPlatform, type Platform, readStartOptions } from './open-platform.js'

const builtFolder = join(dirname(fileURLToPath(import.meta.url)), '..')
let shell: Shell | null = null
let quitRequested = false

// A closed terminal must not crash the app in the middle of saving.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

// The first signal quits the app in order; a second one exits at once.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    if (quitRequested) process.exit(1)
    quitRequested = true
    shell?.app.quit()
  })
}

function messageFor(error: NodeJS.ErrnoException) {
  if (error.code === 'ENOSPC') return '디스크에 남은 공간이 없어요. 공간을 비운 뒤 다시 열어 주세요.'
  // Other errors carry a message for the user; a programming error needs its stack.
  return error instanceof TypeError ? String(error.stack) : error.message
}

function exitWithError(error: NodeJS.ErrnoException) {
  const message = messageFor(error)
  const isOpen = error.code === ALREADY_OPEN
  if (!shell || isOpen) {
    console.error(message)
    process.exit(isOpen ? 0 : 1)
  }
  shell.dialog.showErrorBox('렌필드를 시작하지 못했어요', message)
  shell.app.exit(1)
}

async function start({ shell, windowUrl }: Platform, startApp: typeof import('./start-app.js').startApp) {
  await shell.app.whenReady()
  useSystemNetwork((url) => shell.session.defaultSession.resolveProxy(url))
  globalThis.fetch = withSystemProxy(fetch)
  const config = loadConfig(shell.app.getPath('userData'))
  if (!isWebAddress(config.wrenfieldUrl)) {
    throw new Error(
      `쇼핑몰 주소는 https://로 시작해야 해요. WRENFIELD_URL 또는 config.json의 wrenfieldUrl을 고쳐 주세요: ${config.wrenfieldUrl}`,
    )
  }
  if (windowUrl) console.log(`window ${windowUrl}`)
  if (quitRequested) shell.app.exit()
  else await startApp(shell, { config, builtFolder, isSignalled: () => quitRequested })
}

async function launch(values: string[]) {
  // An installed app has no console for what may go wrong from here on.
  if (process.versions.electron) shell = (await import('../shell/electron.js')).shell
  const opening = openPlatform(readStartOptions(values), { appFolder: join(builtFolder, '..') })
  completeSearchPath()
  // The app's own modules load while the browser starts.
  const modules = Promise.all([import('./start-app.js'), import('../media/open-media.js')])
  const platform = await opening
  shell = platform.shell
  const [{ startApp }, { registerMediaScheme }] = await modules
  registerMediaScheme(shell)
  // Not awaited: Electron is ready only once this module has been evaluated.
  start(platform, startApp).catch(exitWithError)
}

try {
  // A packaged app has no folder argument before its options.
  const values = process.argv.slice(1)
  const creativeAt = values.indexOf('--crm-creative')
  if (creativeAt < 0) await launch(values)
  else shell = await (await import('./creative-mode.js')).startCreativeMode(values.slice(creativeAt + 1))
} catch (error) {
  exitWithError(error as Error)
}
