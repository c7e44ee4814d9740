import { isProductCookie, seedLoginCookies, shareLoginCookie } from '../../product/login/wrenfield-login-cookies.js'
import type { ShellCookie, ShellEvent, ShellWebContents } from '../../shell/shell.js'
import type { Services } from '../services.js'
import type { TaskList, TaskRuntime } from '../task-interfaces.js'

/** Signs a task's web app in as the last member who signed in, and copies its own sign-ins to the other tasks. */
export function connectSharedLogin(
  { shell, config }: Pick<Services, 'shell' | 'config'>,
  tasks: Pick<TaskList, 'present'>,
  owner: TaskRuntime,
  page: ShellWebContents,
) {
  const { wrenfieldUrl } = config
  // No screen uses the default session: it only remembers the last login.
  const seed = shell.session.defaultSession.cookies
  const own = page.session.cookies

  const openSiblings = () =>
    tasks.present().flatMap((runtime) => {
      const other = runtime.webAppPage
      return runtime === owner || runtime.closed || !other || other.isDestroyed() ? [] : other.session.cookies
    })
  const onChanged = (_event: ShellEvent, cookie: ShellCookie, _cause: string, removed: boolean) => {
    // A rotated token must be on disk before a crash: the server no longer accepts the old one.
    if (!cookie.session && isProductCookie(cookie, wrenfieldUrl)) {
      own.flushStore().catch((error) => console.warn('[tasks] 로그인 쿠키를 저장하지 못했어요:', error.message))
    }
    void shareLoginCookie({ cookie, removed, wrenfieldUrl, seed, siblings: openSiblings() })
  }
  own.on('changed', onChanged)

  return {
    /** Never fails: without it the web app opens on its login page. */
    seeded: seedLoginCookies(seed, own, wrenfieldUrl).catch((error) =>
      console.warn('[tasks] 쿠키 복제 실패:', error.message),
    ),
    dispose: () => void own.removeListener('changed', onChanged),
  }
}
