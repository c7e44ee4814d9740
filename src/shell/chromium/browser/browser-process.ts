import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { childProcesses } from '../../../base/child-processes.js'
import { FILE_HANDLES, FULL_SCREEN_OFF } from '../../page-switches.js'
import { createBrowserProfile } from './browser-profile.js'
import { createDevToolsConnection, type DevToolsConnection } from './devtools-connection.js'

const START_MS = 30_000
const CLOSE_MS = 3_000

const NO_FEATURES = [
  // Hidden pages for the address bar of each window, which is never visible here.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  // A page restored from this cache would have lost its connection to the app.
  'BackForwardCache',
  'Prerender2',
  // Its permission prompt could not be answered in a headless browser.
  'LocalNetworkAccessChecks',
  'Translate',
  'OptimizationHints',
  'MediaRouter',
  // Starts a process ahead of the next page: memory that every open window would cost.
  'SpareRendererForSitePerProcess',
]

const FLAGS = [
  '--headless=new',
  '--remote-debugging-pipe',
  '--no-startup-window',
  // Pages have sizes of their own; the browser's windows around them are never visible.
  '--window-size=300,100',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-gpu',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-breakpad',
  // Error pages would reload themselves repeatedly.
  '--disable-auto-reload',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // The app itself decides about every window that a page wants to open.
  '--disable-popup-blocking',
  '--autoplay-policy=no-user-gesture-required',
  `--blink-settings=${FULL_SCREEN_OFF}`,
  `--disable-blink-features=${FILE_HANDLES}`,
  // No keychain: the second flag is the first one on macOS.
  '--password-store=basic',
  '--use-mock-keychain',
  `--disable-features=${NO_FEATURES.join(',')}`,
  // One process less to wait for.
  '--enable-features=NetworkServiceInProcess2',
]

/** In a locale that isn't installed, a file with a Korean name could not be dropped. This one always is. */
const LOCALE = { LC_ALL: 'C.UTF-8', LANGUAGE: 'ko' }

export interface BrowserProcess {
  /** Accepts commands at once and queues them until the browser has started. */
  readonly connection: DevToolsConnection
  /**
   * Resolves when the browser has started; rejects if it fails to. Browser tools can attach at `debugUrl` from then on.
   */
  readonly ready: Promise<{ debugUrl: string | null }>
  /** Deleted with the browser's profile. */
  readonly downloadsPath: string
  /** Resolves when the browser has exited, for whatever reason. */
  readonly exited: Promise<{ code: number | null; signal: NodeJS.Signals | null }>
  /** Closes the browser and deletes its profile. */
  close(): Promise<void>
}

/**
 * Resolves with the address of the debug port, or null if it is not available. The browser may respond on its pipe
 * before that, and falls back to another address when the port is in use: only its standard error output names the real
 * one.
 */
function readDebugUrl(stderr: Readable) {
  return new Promise<string | null>((resolve) => {
    let text = ''
    stderr.on('data', function read(piece) {
      text += piece
      const match = /DevTools listening on ws:\/\/([^/]+)\/|Cannot start http server/.exec(text)
      if (!match) return
      stderr.off('data', read)
      resolve(match[1]?.startsWith('127.0.0.1:') ? `http://${match[1]}` : null)
    })
  })
}

/** Starts the installed Chromium headless. It exits with the app, since its pipe closes then. */
export async function startBrowser(options: {
  program: string
  userDataPath: string
  debugPort?: number
  /** Hashes of public keys whose self-signed certificates pages accept. */
  trustedKeys?: string
}): Promise<BrowserProcess> {
  const { program, userDataPath, debugPort, trustedKeys } = options
  const profile = createBrowserProfile(userDataPath)
  const child = childProcesses.start(
    program,
    [
      ...FLAGS,
      ...profile.switches,
      ...(trustedKeys ? [`--ignore-certificate-errors-spki-list=${trustedKeys}`] : []),
      // Chromium refuses to run its sandbox as root.
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...(debugPort === undefined ? [] : [`--remote-debugging-port=${debugPort}`]),
    ],
    {
      last: true,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: { ...process.env, ...LOCALE, ...profile.env },
    },
  )
  const exited = new Promise<{ code: number | null; signal: NodeJS.Signals | null }>((resolve) => {
    child.once('exit', (code, signal) => resolve({ code, signal }))
    child.once('error', () => resolve({ code: null, signal: null }))
  })
  if (child.pid === undefined) {
    await exited
    profile.remove()
    throw new Error(`Chromium을 시작하지 못했어요. 설치되어 있는지 확인해 주세요: ${program}`)
  }
  let lastOutput = ''
  child.stderr!.on('data', (text) => {
    lastOutput = (lastOutput + text).slice(-2_000)
  })

  const connection = createDevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable)
  async function close() {
    connection.browser.call('Browser.close').catch(() => {})
    const timer = setTimeout(() => void childProcesses.end(child, 0), CLOSE_MS)
    await exited
    clearTimeout(timer)
    profile.remove()
  }
  async function waitUntilReady() {
    const timer = setTimeout(() => void childProcesses.end(child, 0), START_MS)
    const opened = debugPort === undefined ? null : Promise.race([readDebugUrl(child.stderr!), exited.then(() => null)])
    const [, debugUrl] = await Promise.all([connection.browser.call('Browser.getVersion'), opened])
      .catch(async (cause) => {
        await exited
        profile.remove()
        const reason = lastOutput.includes('No usable sandbox')
          ? '보안 격리 프로그램이 없어요. 설치해 주세요: sudo apt-get install chromium-sandbox'
          : lastOutput.trim()
        throw new Error(`Chromium이 시작하자마자 끝났어요. ${reason}`.trim(), { cause })
      })
      .finally(() => clearTimeout(timer))
    if (opened && !debugUrl) {
      await close()
      throw new Error(`${debugPort}번 포트를 쓸 수 없어요. --debug-port에 다른 번호를 적어 주세요.`)
    }
    return { debugUrl }
  }
  const ready = waitUntilReady()
  // The failure reaches the callers that await `ready`.
  ready.catch(() => {})
  return { connection, ready, downloadsPath: join(profile.path, 'downloads'), exited, close }
}
