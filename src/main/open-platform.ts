import { accessSync, constants, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'
import { defaultUserDataDir } from '../base/user-data-dir.js'
import { startBrowser } from '../shell/chromium/browser/browser-process.js'
import type { Shell } from '../shell/shell.js'

export interface StartOptions {
  /** On an installed Chromium: opens the browser with the window in it. */
  open: boolean
  /** Gives other programs on this computer access to every view over the DevTools protocol. 0 picks a free port. */
  debugPort?: number
  /** Public keys whose self-signed certificates the pages accept; the same switch as Chromium's own. */
  trustedKeys?: string
  /** Another data folder; the same switch as Chromium's own. */
  userDataDir?: string
  /** Runs as on a computer without a keychain; the same switch as Chromium's own. */
  withoutKeychain?: boolean
}

/** The error's code when another running copy uses the data folder. */
export const ALREADY_OPEN = 'ALREADY_OPEN'
const TRUSTED_KEYS = '--ignore-certificate-errors-spki-list='
const USER_DATA_DIR = '--user-data-dir='

export function readStartOptions(values: readonly string[]): StartOptions {
  const port = values.indexOf('--debug-port')
  const debugPort = port < 0 ? undefined : Number(values[port + 1])
  if (debugPort !== undefined && !(Number.isInteger(debugPort) && debugPort >= 0 && debugPort < 65_536)) {
    throw new Error('--debug-port 뒤에 포트 번호를 적어 주세요. 예: --debug-port 9222')
  }
  const after = (name: string) => values.find((value) => value.startsWith(name))?.slice(name.length)
  const open = !values.includes('--no-open')
  const withoutKeychain = values.includes('--password-store=basic')
  return { open, debugPort, trustedKeys: after(TRUSTED_KEYS), userDataDir: after(USER_DATA_DIR), withoutKeychain }
}

/** Creates the data folder, and checks that it is writable. */
export function prepareUserDataDir(folder: string) {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK)
  } catch (cause) {
    throw new Error(`데이터 폴더에 저장할 수 없어요. 폴더의 권한을 확인해 주세요: ${folder}`, { cause })
  }
  return folder
}

/** Debian's start script would add the extensions and switches of the user's own browsing to the shop's pages. */
const DEBIAN_CHROMIUM = { script: '/usr/bin/chromium', program: '/usr/lib/chromium/chromium' }

function findChromium(env: NodeJS.ProcessEnv) {
  if (env.WRENFIELD_CHROMIUM) return env.WRENFIELD_CHROMIUM
  const names = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  const found = names.flatMap((name) => folders.map((folder) => join(folder, name))).find(existsSync)
  if (!found) throw new Error('Chromium을 찾지 못했어요. 설치하거나 WRENFIELD_CHROMIUM에 경로를 적어 주세요.')
  const { script, program } = DEBIAN_CHROMIUM
  return found === script && existsSync(program) ? program : found
}

/** Two copies on one browser profile would lose logins. */
const alreadyOpen = (hint: string) =>
  Object.assign(new Error(`렌필드가 이미 열려 있어요. ${hint}`.trim()), { code: ALREADY_OPEN })

/** An uncaught error is shown, and the app keeps running. Without a listener, Electron's own box shows the stack. */
function reportErrors({ dialog }: Pick<Shell, 'dialog'>) {
  process.on('uncaughtException', (error) => {
    console.error(error)
    dialog.showErrorBox('예상하지 못한 오류가 생겼어요', error.message)
  })
}

export interface Platform {
  shell: Shell
  /** The window's address when a browser displays it; null for a native window. */
  windowUrl: string | null
}

/** Starts the desktop platform: Electron when the app runs in it, else an installed Chromium. */
export async function openPlatform(
  { open, debugPort, trustedKeys, userDataDir, withoutKeychain }: StartOptions,
  { appFolder, env = process.env }: { appFolder: string; env?: NodeJS.ProcessEnv },
): Promise<Platform> {
  const userDataPath = prepareUserDataDir(
    resolve(userDataDir || env.WRENFIELD_USER_DATA_DIR || defaultUserDataDir(env)),
  )
  if (process.versions.electron) {
    const { shell } = await import('../shell/electron.js')
    // Electron would name the folder after the product.
    shell.app.setPath('userData', userDataPath)
    if (!shell.app.requestSingleInstanceLock()) throw alreadyOpen('창을 앞으로 가져왔어요.')
    reportErrors(shell)
    return { shell, windowUrl: null }
  }
  const program = findChromium(env)
  const { lockInstance } = await import('../shell/chromium/instance-lock.js')
  const lock = await lockInstance(userDataPath)
  if (!lock.isHeld) throw alreadyOpen(lock.answer && `창의 주소: ${lock.answer}`)
  const browser = startBrowser({ program, userDataPath, debugPort, trustedKeys })
  // The shell awaits the browser and reports its failure.
  browser.catch(() => {})
  const { createChromiumShell } = await import('../shell/chromium/chromium-shell.js')
  const { version } = JSON.parse(readFileSync(join(appFolder, 'package.json'), 'utf8'))
  const shell = await createChromiumShell({
    version,
    appPath: appFolder,
    userDataPath,
    browser,
    program,
    open,
    lock,
    withoutKeychain,
    log: console.warn,
  })
  const { debugUrl } = await (await browser).ready
  if (debugUrl) console.log(`devtools ${debugUrl}`)
  reportErrors(shell)
  return { shell, windowUrl: shell.windowUrl }
}
