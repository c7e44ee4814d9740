import type { AgentLogins } from '../../setup/agent-logins.js'
import type { TaskParts } from '../features/task-parts.js'
import type { SetupWindow } from './setup-window.js'

/** Handles the requests to log in to a vendor and to log out. Progress goes to the setup window and the task's chat. */
export function handleLoginRequests(
  { task, requests }: Pick<TaskParts, 'task' | 'requests'>,
  { logins, window }: { logins: AgentLogins; window: Pick<SetupWindow, 'send'> },
) {
  const login = (vendor: unknown, method: unknown, id: unknown) =>
    logins.login(vendor, method, (event) => {
      const progress = { ...event, vendor: String(vendor), loginId: typeof id === 'string' ? id : null }
      window.send('agent.onLoginProgress', progress)
      task.sendToChat('agent.onLoginProgress', progress)
    })

  requests.handle('setup.login', (_event, vendor, method, id) => login(vendor, method, id))
  requests.handle('agent.claudeLogin', (_event, id) => login('claude', 'claudeai', id))
  requests.handle('agent.submitLoginCode', (_event, code) => ({ ok: logins.submitCode(code) }))
  requests.handle('agent.cancelLogin', () => {
    logins.cancel()
    return { ok: true }
  })
  requests.handle('setup.logout', (_event, vendor) => logins.logout(vendor))
}
