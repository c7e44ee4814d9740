import { prepareWorkspace } from '../../product/agent-workspace.js'
import { davevStatus } from '../../sessions/davev-mcp.js'
import { STORE_COMMAND } from '../../shared/product-constants.js'
import type { Services } from '../services.js'

/**
 * Writes the agents' instructions for the tools that the next session gets into a folder in which agents work when
 * their task has no project, and returns that folder.
 */
export function prepareMarketingWorkspace(
  { shell: { app } }: Pick<Services, 'shell'>,
  folder: string,
  { program = process.execPath, isStorePackage = Boolean(process.windowsStore) } = {},
) {
  const packaged = [isStorePackage ? STORE_COMMAND : program]
  const command = app.isPackaged ? packaged : [program, app.getAppPath()]
  return prepareWorkspace(folder, {
    creativeCommand: [...command, '--crm-creative'],
    davev: davevStatus(),
  })
}
