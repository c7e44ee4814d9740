import { readCookieHeader } from '../product/login/desktop-token.js'
import type { Services } from '../runtime/services.js'
import type { TaskRegistry } from './tasks/task-registry.js'

/** The `cookie` header of the active task's web app, or of the login that new tasks start with. */
export async function shopCookie(
  { shell, config }: Pick<Services, 'shell' | 'config'>,
  tasks: Pick<TaskRegistry, 'activeRuntime' | 'runtimes'>,
): Promise<string> {
  const page = [tasks.activeRuntime, ...tasks.runtimes].find((runtime) => runtime?.webAppPage)?.webAppPage
  const { cookies } = page && !page.isDestroyed() ? page.session : shell.session.defaultSession
  return readCookieHeader(cookies, config.wrenfieldUrl)
}
