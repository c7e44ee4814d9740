import { contextBridge, ipcRenderer, webUtils } from 'electron'
import { APP_PAGE_OBJECTS } from '../shared/bridge/tables.js'
import { createPageSide } from './page-side.js'

/** Empty for a pasted picture, which has no path. */
function filePath(file: unknown): string {
  try {
    return webUtils.getPathForFile(file as File)
  } catch {
    return ''
  }
}

// Exposes the same six objects to every page of the app; the main process checks which page may call what.
const pageSide = createPageSide(ipcRenderer, { 'agent.filePath': filePath })
for (const [name, table] of Object.entries(APP_PAGE_OBJECTS)) {
  contextBridge.exposeInMainWorld(name, pageSide(name, table))
}
