import { prepareWorkspace } from '../../product/agent-workspace.js'
import { davevStatus } from '../../sessions/davev-mcp.js'
import type { Services } from '../services.js'

/**
 * Writes the agents' instructions for the tools that the next session gets, and returns the folder in which agents work
 * when their task has no project.
 */
export function prepareMarketingWorkspace({ shell: { app }, userDataDir }: Pick<Services, 'shell' | 'userDataDir'>) {
  const program = app.isPackaged ? [process.execPath] : [process.execPath, app.getAppPath()]
  return prepareWorkspace(userDataDir, {
    creativeCommand: [...program, '--crm-creative'],
    davev: davevStatus(),
  })
}
