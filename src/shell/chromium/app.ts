import { EventEmitter } from 'node:events'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ShellApp, ShellWebContents } from '../shell.js'
import { shellEvent } from './shell-event.js'
import type { Windows } from './windows.js'

/** The time for the app's own clean-up after the browser has exited. */
const LAST_WORK_MS = 5_000

interface AppOptions {
  version: string
  appPath: string
  userDataPath: string
}

/** The app object, and the order of a quit. `end` saves the browser's cookies and storage and closes it. */
export function createApp(
  options: AppOptions,
  windows: Pick<Windows, 'closeAll' | 'destroyAll'>,
  { end, exitProcess }: { end(): Promise<void>; exitProcess(code: number): void },
) {
  const events = new EventEmitter().setMaxListeners(0)
  const folders = {
    userData: options.userDataPath,
    temp: tmpdir(),
    home: homedir(),
    downloads: join(homedir(), 'Downloads'),
  }
  let quitting = false
  let ready = false
  let failed = false
  let exitCode: number | null = null

  async function exit(code: number) {
    if (exitCode !== null) return
    exitCode = code
    try {
      await end()
    } finally {
      exitProcess(exitCode)
    }
  }

  function quit() {
    if (quitting || exitCode !== null) return
    quitting = true
    const event = shellEvent()
    events.emit('before-quit', event)
    const goesOn = !event.defaultPrevented && windows.closeAll()
    quitting = false
    if (goesOn) void exit(failed ? 1 : 0)
  }

  const app: ShellApp = {
    isPackaged: false,
    getVersion: () => options.version,
    getAppPath: () => options.appPath,
    getPath: (name) => folders[name],
    setPath: (name, path) => {
      folders[name] = path
    },
    // To a screen reader, the live window is a picture.
    isAccessibilitySupportEnabled: () => false,
    async whenReady() {
      ready = true
    },
    // `lockInstance` has taken it before the platform was opened.
    requestSingleInstanceLock: () => true,
    relaunch() {
      throw new Error('only a packaged app can start itself again')
    },
    quit,
    exit: (code = 0) => void exit(code),
    on: events.on.bind(events),
  }
  return {
    app,
    isReady: () => ready,
    secondStarted: () => void events.emit('second-instance', shellEvent()),
    pageCreated: (contents: ShellWebContents) => void events.emit('web-contents-created', shellEvent(), contents),
    /** No page can be asked to close any more: destroys all windows and exits with an error. */
    browserExited(details: { type: string; reason: string; exitCode: number; name: string }) {
      events.emit('child-process-gone', shellEvent(), details)
      failed = true
      windows.destroyAll()
      setTimeout(() => void exit(1), LAST_WORK_MS).unref()
    },
    allClosed() {
      if (quitting) return
      // As in Electron: without a listener the app ends with its last window.
      if (!events.emit('window-all-closed')) quit()
    },
  }
}
