import { mkdirSync, readdirSync, statfsSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { childProcesses } from '../../../base/child-processes.js'
import { isRunning } from '../../../base/is-running.js'

const PREFIX = 'browser-'
/** With less, Chromium may crash. Containers often have only 64 MB. */
const SHARED_MEMORY_BYTES = 4 * 1000 ** 3

/** Browser settings that make pages behave as inside an app. */
const PREFERENCES = {
  // Sign-in providers in an embedded frame need their cookies.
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
    // Other systems have no /dev/shm.
    return true
  }
}

/**
 * Removes the profiles of processes that no longer run. The start doesn't wait for it: the browser of an app that was
 * just killed may still be writing to its own.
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
 * Creates the profile folder for one run of the browser. It is temporary, since the app itself stores cookies and page
 * storage. So two instances with the same user-data folder don't conflict.
 */
export function createBrowserProfile(userDataPath: string) {
  removeLeftProfiles(userDataPath)
  const profile = childProcesses.makeTemporaryFolder(`${PREFIX}${process.pid}-`, userDataPath)
  const { path } = profile
  mkdirSync(join(path, 'Default'))
  writeFileSync(join(path, 'Default', 'Preferences'), JSON.stringify(PREFERENCES))
  // A terminated browser leaves its temporary files behind, so they get a folder that is removed here. Its path has to
  // be short: Chromium creates a socket in it.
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
