import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { readWhenFree, writeFileAtomically } from '../base/atomic-file.js'
import { cookieDetails } from '../base/cookie-details.js'
import type { SecretStorage } from '../base/encrypted-record.js'
import { messageOf } from '../shared/message-of.js'
import type { ShellCookie, ShellSession } from '../shell/shell.js'

const FILE_NAME = 'quorlix-session-cookies.bin'
const SAVE_DELAY_MS = 3_000

export interface CookieKeeper {
  /** Resolves once the saved cookies are restored in the session. Never rejects. */
  ready: Promise<void>
  /** Synchronous, since the quit waits for nothing. */
  save(): void
}

type Session = Pick<ShellSession, 'cookies' | 'storagePath'>

const keyOf = ({ name, domain, path }: ShellCookie) => [name, domain, path].join('\n')

function createKeeper({ cookies, storagePath }: Session, secrets: SecretStorage): CookieKeeper {
  // Logins never reach the disk unencrypted.
  if (!storagePath || !secrets.isEncryptionAvailable()) return { ready: Promise.resolve(), save() {} }
  const file = join(storagePath, FILE_NAME)
  const kept = new Map<string, ShellCookie>()
  let timer: NodeJS.Timeout | undefined
  let restored = false

  function save() {
    clearTimeout(timer)
    // The cookies are still partly restored, and saving them would lose the others.
    if (!restored) return
    try {
      writeFileAtomically(file, secrets.encryptString(JSON.stringify([...kept.values()])))
    } catch (error) {
      console.warn('[browser] 세션 쿠키를 저장하지 못했어요:', messageOf(error))
    }
  }

  async function restore() {
    const present = await cookies.get({})
    for (const cookie of present) if (cookie.session) kept.set(keyOf(cookie), cookie)
    if (!existsSync(file)) return
    const held = new Set(present.map(keyOf))
    const saved: ShellCookie[] = JSON.parse(secrets.decryptString(readWhenFree(file)))
    // Without an expiry, each stays a session cookie. One that the session refuses is skipped.
    await Promise.allSettled(
      saved
        .filter((cookie) => !held.has(keyOf(cookie)))
        .map((cookie) => cookies.set(cookieDetails(cookie)).then(() => kept.set(keyOf(cookie), cookie))),
    )
  }

  cookies.on('changed', (_event, cookie, _cause, removed) => {
    if (removed || !cookie.session) kept.delete(keyOf(cookie))
    else kept.set(keyOf(cookie), cookie)
    clearTimeout(timer)
    timer = setTimeout(save, SAVE_DELAY_MS).unref()
  })

  const ready = restore()
    .catch((error) => console.warn('[browser] 세션 쿠키를 되살리지 못했어요:', messageOf(error)))
    .then(() => {
      restored = true
    })
  return { ready, save }
}

/** One per session for the whole run: the keepers of two tasks would overwrite each other's logins. */
const keepers = new WeakMap<Session, CookieKeeper>()

/** Saves a profile's cookies without an expiry across a restart; the platform would drop them with their logins. */
export function keepSessionCookies(session: Session, secrets: SecretStorage): CookieKeeper {
  const keeper = keepers.get(session) ?? createKeeper(session, secrets)
  keepers.set(session, keeper)
  return keeper
}
