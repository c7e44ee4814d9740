import {
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { join, resolve } from 'node:path'

/** A profile with this file gets no link to the personal login. */
export const NO_LINK_MARKER = '.no-auth-link'
const LOGIN_FILE = 'auth.json'

type LinkReason =
  'same_home' | 'opted_out' | 'app_login' | 'already_linked' | 'no_personal' | 'has_tokens' | 'copied' | 'symlinked'

/**
 * Links the login of the user's own Codex into the app's profile. Codex rewrites that file in place, so through a link
 * both always read the newest tokens. Nothing in the personal home is changed.
 */
export function ensureCodexAuthLink({
  appHome,
  personalHome,
  platform = process.platform,
}: {
  appHome: string
  personalHome: string
  platform?: string
}): { linked: boolean; reason: LinkReason } {
  const unchanged = (reason: LinkReason) => ({ linked: false, reason })
  if (resolve(appHome) === resolve(personalHome)) return unchanged('same_home')
  if (existsSync(join(appHome, NO_LINK_MARKER))) return unchanged('opted_out')

  const appFile = join(appHome, LOGIN_FILE)
  const present = lstatSync(appFile, { throwIfNoEntry: false })
  if (present && !present.isSymbolicLink()) return unchanged('app_login')
  if (present && existsSync(appFile)) return unchanged('already_linked')
  // A logout of the personal tool has removed its target.
  if (present) unlinkSync(appFile)

  const personalFile = resolve(personalHome, LOGIN_FILE)
  if (!statSync(personalFile, { throwIfNoEntry: false })?.isFile()) return unchanged('no_personal')
  // Windows has no such links, and each token is renewed once: a copy would end her own login. A plain key has none.
  const isCopied = platform === 'win32'
  if (isCopied && JSON.parse(readFileSync(personalFile, 'utf8')).tokens) return unchanged('has_tokens')
  mkdirSync(appHome, { recursive: true, mode: 0o700 })
  if (isCopied) {
    copyFileSync(personalFile, appFile)
    return { linked: true, reason: 'copied' }
  }
  symlinkSync(personalFile, appFile)
  return { linked: true, reason: 'symlinked' }
}

/**
 * Called before a login or logout, which must not change the personal file through the link. Throws when that remains.
 * Returns whether the profile could be linked until then.
 */
export function unlinkCodexAuth({ appHome }: { appHome: string }): { wasAllowed: boolean } {
  const appFile = join(appHome, LOGIN_FILE)
  if (lstatSync(appFile, { throwIfNoEntry: false })?.isSymbolicLink()) unlinkSync(appFile)
  mkdirSync(appHome, { recursive: true, mode: 0o700 })
  const marker = join(appHome, NO_LINK_MARKER)
  const wasAllowed = !existsSync(marker)
  writeFileSync(marker, '')
  return { wasAllowed }
}

export function allowCodexAuthLink({ appHome }: { appHome: string }) {
  rmSync(join(appHome, NO_LINK_MARKER), { force: true })
}
