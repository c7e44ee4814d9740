import { mkdirSync, readdirSync, statfsSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { childProcesses } from '../../../base/child-processes.js'
import { isRunning } from '../../../base/is-running.js'

const PREFIX = 'browser-'
/** With less of it Chromium can end in the middle of its work. In a container there are often 64 MB. */
const SHARED_MEMORY_BYTES = 4 * 1000 ** 3

/** What a person would set in the browser so that it behaves like the inside of an app. */
const PREFERENCES = {
  // Sign-in providers within a frame need their cookies.
  profile: { cookie_controls_mode: 0, block_third_party_cookies: false, password_manager_leak_detection: false },
  credentials_enable_service: false,
  intl: { accept_languages: 'ko-KR,ko,en-US,en' },
  translate: { enabled: false },
}

function hasSharedMemory() {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize >= SHARED_MEMORY_BYTES
  } catch {
    // Another system shares memory in another way.
    return true
  }
}

/**
 * Removes the profiles of apps that have gone. The start doesn't wait for it: the browser of an app that was killed a
 * moment ago still writes to its own.
 */
function removeLeftProfiles(userDataPath: string) {
  for (const name of readdirSync(userDataPath)) {
    const owner = name.startsWith(PREFIX) && Number(name.slice(PREFIX.length).split('-')[0])
    if (!owner || isRunning(owner)) continue
    rm(join(userDataPath, name), { recursive: true, force: true, maxRetries: 10 }).catch((error) =>
      console.warn('[browser] 지난 실행의 임시 폴더를 지우지 못했어요:', error.message),
    )
  }
}

/**
 * Makes the folder that one run of the browser works in. It holds nothing to keep (cookies and page storage are kept
 * by the app itself), so two runs on one user-data folder don't meet in it.
 */
export function createBrowserProfile(userDataPath: string) {
  removeLeftProfiles(userDataPath)
  const profile = childProcesses.makeTemporaryFolder(`${PREFIX}${process.pid}-`, userDataPath)
  const { path } = profile
  mkdirSync(join(path, 'Default'))
  writeFileSync(join(path, 'Default', 'Preferences'), JSON.stringify(PREFERENCES))
  // A browser that is told to end leaves its own temporary folder behind. The path of this one has to be short:
  // Chromium makes a socket in it.
  const temporary = childProcesses.makeTemporaryFolder('wfd-')
  return {
    path,
    switches: [`--user-data-dir=${path}`, ...(hasSharedMemory() ? [] : ['--disable-dev-shm-usage'])],
    env: { TMPDIR: temporary.path },
    remove() {
      profile.remove()
      temporary.remove()
    },
  }
}
