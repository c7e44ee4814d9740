import {
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { join, resolve } from 'node:path'

/** While it is in a profile, the personal login is not linked there. */
export const NO_LINK_MARKER = '.no-auth-link'
const LOGIN_FILE = 'auth.json'

type LinkReason = 'same_home' | 'opted_out' | 'app_login' | 'already_linked' | 'no_personal' | 'copied' | 'symlinked'

/**
 * Lets the app's profile use the login of the user's own Codex. Codex rewrites that file in place, so through a link
 * both always see the newest tokens. Nothing in the personal home is changed.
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
  // Its target went with a logout of the personal tool.
  if (present) unlinkSync(appFile)

  const personalFile = resolve(personalHome, LOGIN_FILE)
  if (!statSync(personalFile, { throwIfNoEntry: false })?.isFile()) return unchanged('no_personal')
  mkdirSync(appHome, { recursive: true, mode: 0o700 })
  if (platform === 'win32') {
    copyFileSync(personalFile, appFile)
    return { linked: true, reason: 'copied' }
  }
  symlinkSync(personalFile, appFile)
  return { linked: true, reason: 'symlinked' }
}

/** Before a login or logout, which must not reach the personal file through the link. Throws when the link stays. */
export function unlinkCodexAuth({ appHome }: { appHome: string }): { unlinked: boolean } {
  const appFile = join(appHome, LOGIN_FILE)
  const unlinked = lstatSync(appFile, { throwIfNoEntry: false })?.isSymbolicLink() ?? false
  if (unlinked) unlinkSync(appFile)
  mkdirSync(appHome, { recursive: true, mode: 0o700 })
  writeFileSync(join(appHome, NO_LINK_MARKER), '')
  return { unlinked }
}

export function allowCodexAuthLink({ appHome }: { appHome: string }) {
  rmSync(join(appHome, NO_LINK_MARKER), { force: true })
}
