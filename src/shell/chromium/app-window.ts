import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { childProcesses } from '../../base/child-processes.js'
import { createBrowserProfile } from './browser/browser-profile.js'

/** A browser that exits sooner than this has not shown a window. */
const APPEARS_MS = 3_000

/** Shows the window's page in an application window of the browser, without tabs or an address bar. */
export function openAppWindow(
  { program, userDataPath, url }: { program: string; userDataPath: string; url: string },
  /** `shown` is false when the browser failed to open a window. */
  closed: (shown: boolean) => void,
) {
  const profile = createBrowserProfile(userDataPath)
  // All users of the computer can read a command line, and the address is the key to the app. Only this user can read the
  // page that leads there.
  const entry = join(profile.path, 'window.html')
  writeFileSync(entry, `<meta http-equiv="refresh" content="0; url=${url}">`, { mode: 0o600 })
  const started = Date.now()
  const child = childProcesses.start(
    program,
    [
      `--app=${pathToFileURL(entry)}`,
      ...profile.switches,
      '--window-size=1440,900',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-background-mode',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      // No keychain: the second flag is the first one on macOS.
      '--password-store=basic',
      '--use-mock-keychain',
      // Without the second flag the window shows a warning about the first.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ],
    { last: true, stdio: 'ignore', env: { ...process.env, ...profile.env } },
  )
  let ending = false
  const exited = new Promise<void>((resolve) => {
    const end = () => {
      profile.remove()
      resolve()
      if (!ending) closed(Date.now() - started > APPEARS_MS)
    }
    child.once('exit', end)
    child.once('error', end)
  })
  return async () => {
    ending = true
    await Promise.all([childProcesses.end(child), exited])
  }
}
