import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const PREFIX = 'browser-'
/** Chromium makes a socket in its temporary folder, and the system takes no longer path for one. */
const LONGEST_TEMPORARY = 107 - '/org.chromium.Chromium.XXXXXX/SingletonSocket'.length

/** What a person would set in the browser so that it behaves like the inside of an app. */
const PREFERENCES = {
  // Sign-in providers within a frame need their cookies.
  profile: { cookie_controls_mode: 0, block_third_party_cookies: false, password_manager_leak_detection: false },
  credentials_enable_service: false,
  intl: { accept_languages: 'ko-KR,ko,en-US,en' },
  translate: { enabled: false },
}

function isRunning(pid: number) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

const remove = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 })

/**
 * Makes the folder that one run of the browser works in. It holds nothing to keep (cookies and page storage are kept
 * by the app itself), so two runs on one user-data folder don't meet in it.
 */
export function createBrowserProfile(userDataPath: string) {
  for (const name of readdirSync(userDataPath)) {
    const owner = name.startsWith(PREFIX) && Number(name.slice(PREFIX.length).split('-')[0])
    if (owner && !isRunning(owner)) remove(join(userDataPath, name))
  }
  const path = mkdtempSync(join(userDataPath, `${PREFIX}${process.pid}-`))
  mkdirSync(join(path, 'Default'))
  writeFileSync(join(path, 'Default', 'Preferences'), JSON.stringify(PREFERENCES))
  // What a killed browser leaves behind then goes with its profile.
  const temporary = join(path, 'tmp')
  const fits = Buffer.byteLength(temporary) <= LONGEST_TEMPORARY
  if (fits) mkdirSync(temporary)
  return { path, env: fits ? { TMPDIR: temporary } : {}, remove: () => remove(path) }
}
