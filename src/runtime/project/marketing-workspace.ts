import { prepareWorkspace } from '../../product/agent-workspace.js'
import { davevStatus } from '../../sessions/davev-mcp.js'
import { STORE_COMMAND } from '../../shared/product-constants.js'
import type { Services } from '../services.js'

/** Starts the app's own program for drawing creatives. Its input and a new folder follow. */
export function creativeCommand(
  { shell: { app } }: Pick<Services, 'shell'>,
  { program = process.execPath, isStorePackage = Boolean(process.windowsStore) } = {},
) {
  const packaged = [isStorePackage ? STORE_COMMAND : program]
  return [...(app.isPackaged ? packaged : [program, app.getAppPath()]), '--crm-creative']
}

/**
 * Writes the agents' instructions for the tools that the next session gets into a folder in which agents work when
 * their task has no project, and returns that folder.
 */
export const prepareMarketingWorkspace = (
  services: Pick<Services, 'shell'>,
  folder: string,
  options?: Parameters<typeof creativeCommand>[1],
) => prepareWorkspace(folder, { creativeCommand: creativeCommand(services, options), davev: davevStatus() })
