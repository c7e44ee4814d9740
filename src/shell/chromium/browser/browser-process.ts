import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { childProcesses } from '../../../base/child-processes.js'
import { createBrowserProfile } from './browser-profile.js'
import { createDevToolsConnection, type DevToolsConnection } from './devtools-connection.js'

const START_MS = 30_000
const CLOSE_MS = 3_000

const NO_FEATURES = [
  // Hidden pages for the address bar of each window, which nobody sees here.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  // A page that comes back to life would have lost its line to the app.
  'BackForwardCache',
  'Prerender2',
  // Asks the user by a prompt that no one could answer.
  'LocalNetworkAccessChecks',
  'Translate',
  'OptimizationHints',
  'MediaRouter',
  // A process for a page that may come: memory that every open window would pay for.
  'SpareRendererForSitePerProcess',
]

const FLAGS = [
  '--headless=new',
  '--remote-debugging-pipe',
  '--no-startup-window',
  // Pages have sizes of their own; the browser's windows around them are seen by nobody.
  '--window-size=300,100',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-gpu',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-breakpad',
  // Error pages would try again by themselves, over and over.
  '--disable-auto-reload',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // The app itself answers every window that a page wants to open.
  '--disable-popup-blocking',
  '--autoplay-policy=no-user-gesture-required',
  '--password-store=basic',
  `--disable-features=${NO_FEATURES.join(',')}`,
  // One process less to wait for.
  '--enable-features=NetworkServiceInProcess2',
]

/** In a locale that isn't installed, a file with a Korean name could not be dropped. This one always is. */
const LOCALE = { LC_ALL: 'C.UTF-8', LANGUAGE: 'ko' }

export interface BrowserProcess {
  /** Takes commands from the beginning; they are carried out as soon as the browser has come up. */
  readonly connection: DevToolsConnection
  /** Resolves when the browser has come up; fails when it hasn't. Browser tools can attach at `debugUrl` from then on. */
  readonly ready: Promise<{ debugUrl: string | null }>
  /** A folder that goes with the browser. */
  readonly downloadsPath: string
  /** Resolves when the browser has gone, for whatever reason. */
  readonly gone: Promise<{ code: number | null; signal: NodeJS.Signals | null }>
  /** Ends the browser and removes what it has left on disk. */
  close(): Promise<void>
}

/**
 * Where the debug port has opened, or null when it couldn't be had. The browser may answer on its pipe before that, and
 * goes over to another address when the port is taken: only its own words tell.
 */
function readDebugUrl(words: Readable) {
  return new Promise<string | null>((resolve) => {
    let text = ''
    words.on('data', function read(piece) {
      text += piece
      const said = /DevTools listening on ws:\/\/([^/]+)\/|Cannot start http server/.exec(text)
      if (!said) return
      words.off('data', read)
      resolve(said[1]?.startsWith('127.0.0.1:') ? `http://${said[1]}` : null)
    })
  })
}

/** Starts the installed Chromium without a window of its own. It ends with the app, since its pipe ends then. */
export async function startBrowser(options: {
  program: string
  userDataPath: string
  debugPort?: number
  /** Public keys whose self-made certificates pages accept. */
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
  const gone = new Promise<{ code: number | null; signal: NodeJS.Signals | null }>((resolve) => {
    child.once('exit', (code, signal) => resolve({ code, signal }))
    child.once('error', () => resolve({ code: null, signal: null }))
  })
  if (child.pid === undefined) {
    await gone
    profile.remove()
    throw new Error(`Chromium을 시작하지 못했어요. 설치되어 있는지 확인해 주세요: ${program}`)
  }
  let lastWords = ''
  child.stderr!.on('data', (text) => {
    lastWords = (lastWords + text).slice(-2_000)
  })

  const connection = createDevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable)
  async function close() {
    connection.browser.call('Browser.close').catch(() => {})
    const timer = setTimeout(() => void childProcesses.end(child, 0), CLOSE_MS)
    await gone
    clearTimeout(timer)
    profile.remove()
  }
  async function comeUp() {
    const timer = setTimeout(() => void childProcesses.end(child, 0), START_MS)
    const opened = debugPort === undefined ? null : Promise.race([readDebugUrl(child.stderr!), gone.then(() => null)])
    const [, debugUrl] = await Promise.all([connection.browser.call('Browser.getVersion'), opened])
      .catch(async (cause) => {
        await gone
        profile.remove()
        throw new Error(`Chromium이 시작하자마자 끝났어요. ${lastWords.trim()}`.trim(), { cause })
      })
      .finally(() => clearTimeout(timer))
    if (opened && !debugUrl) {
      await close()
      throw new Error(`${debugPort}번 포트를 쓸 수 없어요. --debug-port에 다른 번호를 적어 주세요.`)
    }
    return { debugUrl }
  }
  const ready = comeUp()
  // Whoever waits for the browser hears of it.
  ready.catch(() => {})
  return { connection, ready, downloadsPath: join(profile.path, 'downloads'), gone, close }
}
