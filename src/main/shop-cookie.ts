import { readCookieHeader } from '../product/login/desktop-token.js'
import type { Services } from '../runtime/services.js'
import type { TaskRegistry } from './tasks/task-registry.js'

/**
 * The `cookie` header of a conversation's web app while that is open, otherwise of the active task's, or of the login
 * that new tasks start with.
 */
export async function shopCookie(
  { shell, config }: Pick<Services, 'shell' | 'config'>,
  tasks: Pick<TaskRegistry, 'activeRuntime' | 'runtimes'>,
  conversationId: string | null = null,
): Promise<string> {
  const own = [...tasks.runtimes].find(({ id }) => id === conversationId)
  const page = [own, tasks.activeRuntime, ...tasks.runtimes].find((runtime) => runtime?.webAppPage)?.webAppPage
  const { cookies } = page && !page.isDestroyed() ? page.session : shell.session.defaultSession
  return readCookieHeader(cookies, config.wrenfieldUrl)
}
