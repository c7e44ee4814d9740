import {
  type CookieStore,
  copyLogin,
  isProductCookie,
  seedLogin,
  shareRefreshToken,
} from '../../product/login/wrenfield-login-cookies.js'
import type { ShellCookie, ShellEvent, ShellWebContents } from '../../shell/shell.js'
import type { Services } from '../services.js'
import type { TaskList, TaskRuntime } from '../task-interfaces.js'
import { taskPartition } from '../views/task-partition.js'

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

/** Signs a task's web app in, and keeps its login for the next start of the app while the task is on screen. */
export function connectSharedLogin(
  { shell, config }: Pick<Services, 'shell' | 'config'>,
  tasks: Pick<TaskList, 'present' | 'isActive'>,
  owner: TaskRuntime,
  { page, sources }: { page: ShellWebContents; sources: CookieStore[] },
) {
  const { wrenfieldUrl } = config
  // No screen uses the default session: it only keeps one whole login.
  const kept = shell.session.defaultSession.cookies
  const own = page.session.cookies
  let keeping: Promise<unknown> = Promise.resolve()
  const warn = (error: Error) => console.warn('[tasks] 로그인을 옮기지 못했어요:', error.message)

  const others = () => [
    kept,
    ...tasks.present().flatMap((runtime) => {
      const other = runtime.webAppPage
      return runtime === owner || runtime.closed || !other || other.isDestroyed() ? [] : other.session.cookies
    }),
  ]

  /** Two copies at once could mix two logins. */
  function keep() {
    keeping = keeping.then(() => tasks.isActive(owner) && copyLogin(own, kept, wrenfieldUrl)).catch(warn)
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
    keep,
    dispose: () => void own.removeListener('changed', onChanged),
  }
}
