import { singleFlight } from '../../base/single-flight.js'
import { memberOfLogin } from '../../product/login/request-with-login.js'
import {
  type CookieStore,
  copyLogin,
  isProductCookie,
  isWrenfieldSessionCookie,
  seedLogin,
  shareRefreshToken,
} from '../../product/login/wrenfield-login-cookies.js'
import type { ShellCookie, ShellEvent } from '../../shell/shell.js'
import type { Services } from '../services.js'
import type { TaskList, TaskRuntime } from '../task-interfaces.js'
import { taskPartition } from '../views/task-partition.js'
import type { WebAppView } from '../views/web-app-view.js'

/**
 * Where a new task's login comes from: from its parent, else from the task on screen, else from the one that was on
 * screen last. Call it before the new task comes on screen itself.
 */
export function loginSources(
  { shell }: Pick<Services, 'shell'>,
  tasks: Pick<TaskList, 'present' | 'isActive'>,
  parentTaskId: string | undefined,
): CookieStore[] {
  const open = tasks.present()
  const parent = open.find(({ id }) => id === parentTaskId)?.webAppPage
  const onScreen = open.find(tasks.isActive)?.webAppPage
  return [
    ...(parentTaskId ? [(parent?.session ?? shell.session.fromPartition(taskPartition(parentTaskId))).cookies] : []),
    ...(onScreen ? [onScreen.session.cookies] : []),
    shell.session.defaultSession.cookies,
  ]
}

/**
 * Signs a task's web app in, keeps its login for the next start of the app while the task is on screen, and replaces it
 * once it has ended.
 */
export function connectSharedLogin(
  { shell, config }: Pick<Services, 'shell' | 'config'>,
  tasks: Pick<TaskList, 'present' | 'isActive'>,
  owner: TaskRuntime,
  { webApp, sources }: { webApp: Pick<WebAppView, 'page' | 'load'>; sources: CookieStore[] },
) {
  const { wrenfieldUrl } = config
  // No screen uses the default session: it only keeps one whole login.
  const kept = shell.session.defaultSession.cookies
  const own = webApp.page.session.cookies
  let keeping: Promise<unknown> = Promise.resolve()
  /** Whether the server accepts this task's login; null before its first answer. */
  let isAccepted: boolean | null = null
  /** Whose conversation this is; null while it is nobody's. */
  let memberId: string | null = null
  const warn = (error: Error) => console.warn('[tasks] 로그인을 옮기지 못했어요:', error.message)

  const others = () => [
    kept,
    ...tasks.present().flatMap((runtime) => {
      const other = runtime.webAppPage
      return runtime === owner || runtime.closed || !other || other.isDestroyed() ? [] : other.session.cookies
    }),
  ]

  /** Two copies at once could mix two logins. One that has ended must not replace the good one that is kept. */
  function keep() {
    keeping = keeping.then(() => isAccepted && tasks.isActive(owner) && copyLogin(own, kept, wrenfieldUrl)).catch(warn)
  }

  async function heldLogin() {
    const held = await own.get({ url: wrenfieldUrl })
    const login = held.filter((cookie) => isWrenfieldSessionCookie(cookie, wrenfieldUrl))
    return login.map(({ value }) => value).join()
  }

  /** Takes over the login with which the conversation's member has signed in elsewhere since. */
  const renew = singleFlight(async () => {
    const ended = await heldLogin()
    // Right after a sign-out the next member may have signed in here already.
    if (ended && (await memberOfLogin(own, wrenfieldUrl))) return
    for (const store of others()) {
      const member = await memberOfLogin(store, wrenfieldUrl)
      if (isAccepted || owner.closed) return
      if (!member || (memberId && member !== memberId)) continue
      const held = await heldLogin()
      if (held && held !== ended) return
      await copyLogin(store, own, wrenfieldUrl)
      return void webApp.load()
    }
  })
  /** A login that the server refuses has ended. Without one, the user has signed out here. */
  async function renewEnded() {
    if (await heldLogin()) await renew()
  }

  const onChanged = (_event: ShellEvent, cookie: ShellCookie, _cause: string, removed: boolean) => {
    if (!isProductCookie(cookie, wrenfieldUrl)) return
    // A rotated token must be on disk before a crash: the server no longer accepts the old one.
    if (!cookie.session) {
      own.flushStore().catch((error) => console.warn('[tasks] 로그인 쿠키를 저장하지 못했어요:', error.message))
    }
    if (removed) return
    void shareRefreshToken(cookie, others())
    keep()
  }
  own.on('changed', onChanged)

  return {
    /** Never fails: without it the web app opens on its login page. */
    seeded: seedLogin(own, { sources, others: others(), wrenfieldUrl }).catch(warn),
    /** Called when the task has come on screen. */
    shown() {
      keep()
      if (isAccepted === false) renewEnded().catch(warn)
    },
    /** Called with each answer of the server about who is signed in, and with the conversation's member. */
    checked(isSignedIn: boolean, member: string | null) {
      const isFirst = isAccepted === null
      isAccepted = isSignedIn
      memberId = member
      if (isSignedIn) keep()
      // The page may have removed the ended login by now.
      else (isFirst ? renew() : renewEnded()).catch(warn)
    },
    dispose: () => void own.removeListener('changed', onChanged),
  }
}

export type SharedLogin = ReturnType<typeof connectSharedLogin>
