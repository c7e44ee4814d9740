import { singleFlight } from '../../base/single-flight.js'
import { memberOfLogin } from '../../product/login/request-with-login.js'
import {
  type CookieStore,
  copyLogin,
  isProductCookie,
  isWrenfieldSessionCookie,
  removeLogin,
  seedLoginCookies,
  shareRefreshToken,
} from '../../product/login/wrenfield-login-cookies.js'
import type { Config } from '../../shared/config.js'
import type { Shell, ShellCookie, ShellCookies, ShellEvent } from '../../shell/shell.js'
import type { UiState } from '../ui-state.js'
import { taskPartition } from '../views/task-partition.js'

/** The login in an open task's web app. */
interface OpenLogin {
  cookies: ShellCookies
  /** Whom the server has confirmed; null: nobody. Undefined until its first answer about a login from earlier. */
  memberId: string | null | undefined
  isOnScreen(): boolean
  /** Opens the web app from its start. */
  load(): unknown
  /** Ends the web app's requests. */
  stop(): void
  /** Called when its member has signed out, here or in another task. */
  memberLeft(): void
}

const warn = (error: Error) => console.warn('[tasks] 로그인을 옮기지 못했어요:', error.message)

/**
 * Each task has a login of its own, with the shop that is open there. Whoever signs out of one task has left all of
 * them, also those that are opened later, until that member signs in again.
 */
export function createSharedLogins({ shell, config, uiState }: { shell: Shell; config: Config; uiState: UiState }) {
  const { wrenfieldUrl } = config
  // No screen uses the default session: it only keeps the last login that was on screen, for the next start of the app.
  const kept = shell.session.defaultSession.cookies
  const logins = new Set<OpenLogin>()
  /** Two copies at once could mix two logins. */
  let keeping: Promise<unknown> = Promise.resolve()

  const hasLeft = (memberId: string) => uiState.signedOut().includes(memberId)

  function keep(login: OpenLogin) {
    const copy = async () => login.memberId && login.isOnScreen() && copyLogin(login.cookies, kept, wrenfieldUrl)
    keeping = keeping.then(copy).catch(warn)
  }

  function end(login: OpenLogin) {
    // An answer on its way could set her cookies once more.
    login.stop()
    login.memberId = null
    login.memberLeft()
    return removeLogin(login.cookies, wrenfieldUrl)
  }
  const endInPage = (login: OpenLogin) => void end(login).then(login.load).catch(warn)

  function signOut(memberId: string) {
    uiState.setSignedOut([...uiState.signedOut(), memberId])
    keeping = keeping.then(() => removeLogin(kept, wrenfieldUrl)).catch(warn)
    for (const login of logins) if (login.memberId === memberId) endInPage(login)
  }

  /** Adds a task, before it comes on screen, and signs it in: as its parent, else as the task on screen. */
  return function open(task: Omit<OpenLogin, 'memberId'>, parentTaskId?: string) {
    const own: OpenLogin = { ...task, memberId: undefined }
    const { cookies } = own
    const onScreen = [...logins].find((login) => login.isOnScreen())
    const parent = parentTaskId && shell.session.fromPartition(taskPartition(parentTaskId))
    const sources = [...(parent ? [parent.cookies] : []), ...(onScreen ? [onScreen.cookies] : []), kept]
    const others = (): CookieStore[] => [kept, ...[...logins].flatMap((login) => (login === own ? [] : login.cookies))]
    logins.add(own)
    /** Whose conversation this is; null while it is nobody's. */
    let owner: string | null = null

    async function heldLogin() {
      const held = await cookies.get({ url: wrenfieldUrl })
      const login = held.filter((cookie) => isWrenfieldSessionCookie(cookie, wrenfieldUrl))
      return login.map(({ value }) => value).join()
    }

    /** Takes over the login with which the conversation's member has signed in elsewhere, for a new one the last one. */
    const renew = singleFlight(async () => {
      const ended = await heldLogin()
      const hers = [...logins].find((login) => owner && login.memberId === owner)
      const source = hers?.cookies ?? kept
      const member = await memberOfLogin(source, wrenfieldUrl)
      if (!member || hasLeft(member) || (owner && member !== owner)) return
      // Somebody may have signed in here meanwhile.
      if (own.memberId || !logins.has(own) || (await heldLogin()) !== ended) return
      await copyLogin(source, cookies, wrenfieldUrl)
      own.memberId = member
      own.load()
    })

    const onChanged = (_event: ShellEvent, cookie: ShellCookie, cause: string, removed: boolean) => {
      if (!isProductCookie(cookie, wrenfieldUrl)) return
      // A rotated token must be on disk before a crash: the server no longer accepts the old one.
      if (!cookie.session) {
        cookies.flushStore().catch((error) => console.warn('[tasks] 로그인 쿠키를 저장하지 못했어요:', error.message))
      }
      // Nobody has signed out.
      if (cause === 'expired' && isWrenfieldSessionCookie(cookie, wrenfieldUrl)) own.memberId = null
      if (removed) return
      void shareRefreshToken(cookie, others())
      keep(own)
    }
    cookies.on('changed', onChanged)

    return {
      /** Never fails: without it the web app opens on its login page. */
      seeded: seedLoginCookies(cookies, { sources, others: others(), wrenfieldUrl })
        .then(async (isSignedIn) => {
          if (!isSignedIn) own.memberId = null
          else if (uiState.signedOut().length > 0) {
            // Before the web app shows anything of hers.
            const member = await memberOfLogin(cookies, wrenfieldUrl)
            if (member && hasLeft(member)) await end(own)
          }
        })
        .catch(warn),
      /** Called when the task has come on screen. */
      shown() {
        keep(own)
        if (own.memberId === null) renew().catch(warn)
      },
      /**
       * Called with each answer of the server about who is signed in, and with the conversation's member. `hasEnded`:
       * nobody has signed out.
       */
      checked(memberId: string | null, { hasEnded, owner: next }: { hasEnded: boolean; owner: string | null }) {
        const before = own.memberId
        own.memberId = memberId
        owner = next
        if (before && before !== memberId && !hasEnded) {
          own.memberLeft()
          signOut(before)
        } else if (!memberId) renew().catch(warn)
        if (!memberId) return
        if (hasLeft(memberId)) {
          // A copy from before she signed out.
          if (before === undefined || before === memberId) return endInPage(own)
          uiState.setSignedOut(uiState.signedOut().filter((id) => id !== memberId))
        }
        keep(own)
      },
      /** Called when the app ends, perhaps before the server has been asked about a sign-out. */
      async save() {
        if (own.memberId && !(await heldLogin())) signOut(own.memberId)
        await keeping
      },
      dispose() {
        logins.delete(own)
        cookies.removeListener('changed', onChanged)
      },
    }
  }
}

export type SharedLogins = ReturnType<typeof createSharedLogins>
export type SharedLogin = ReturnType<SharedLogins>
