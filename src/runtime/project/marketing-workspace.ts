import { prepareWorkspace } from '../../product/agent-workspace.js'
import { davevStatus } from '../../sessions/davev-mcp.js'
import type { Services } from '../services.js'

/**
 * Writes the agents' instructions for the tools that the next session gets into a folder in which agents work when
 * their task has no project, and returns that folder.
 */
export function prepareMarketingWorkspace({ shell: { app } }: Pick<Services, 'shell'>, folder: string) {
  const program = app.isPackaged ? [process.execPath] : [process.execPath, app.getAppPath()]
  return prepareWorkspace(folder, {
    creativeCommand: [...program, '--crm-creative'],
    davev: davevStatus(),
  })
}
