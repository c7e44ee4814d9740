import { join } from 'node:path'
import { messageOf } from '../../shared/message-of.js'
import type { ShellApp } from '../../shell/shell.js'

const DEV_ICON = 'build/icon-dev.png'

/** Marks a run from a checkout in the dock, beside the installed app, and returns the icon for its window. */
export function markDevelopmentRun(app: Pick<ShellApp, 'isPackaged' | 'dock'>, appFolder: string) {
  if (app.isPackaged) return undefined
  const icon = join(appFolder, DEV_ICON)
  try {
    app.dock?.setBadge('DEV')
    app.dock?.setIcon(icon)
  } catch (error) {
    console.warn('[window] 개발용 아이콘을 쓰지 못했어요:', messageOf(error))
  }
  return icon
}
