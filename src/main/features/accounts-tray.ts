/*
 * Puts the accounts' state and actions behind a tray icon. The tray reads its state through one
 * callback that joins the accounts' own state with the changes still pending in the present tasks.
 * A click on an account goes to the active task, and its refusal ends in a dialog over the main
 * window. The tray is destroyed when that window closes.
 */
import { join } from 'node:path'
import { createAccountTray } from '../../accounts/account-tray.js'
import type { Accounts } from '../../accounts/accounts.js'
import type { Services } from '../../runtime/services.js'
import type { AccountVendor } from '../../shared/accounts.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import { showWindow } from '../window/window-frame.js'

/** Shows the accounts in the tray of macOS and Windows while the main window is open. The app works without it. */
export function connectAccountTray(
  { shell, window }: Pick<Services, 'shell' | 'window'>,
  { tasks, accounts, builtFolder }: { tasks: TaskRegistry; accounts: Accounts; builtFolder: string },
) {
  if (!['darwin', 'win32'].includes(process.platform) || window.isDestroyed()) return

  async function activate(vendor: AccountVendor, id: string) {
    const task = tasks.activeRuntime?.features?.accounts
    // A rejection becomes a refusal with an empty message, so the general sentence in the dialog
    // below takes its place.
    const result = task
      ? await task.activateTrayAccount(vendor, id).catch(() => refuse(''))
      : refuse('현재 작업을 찾지 못했어요.')
    // The window may have closed while the task was answering, and the dialog needs it as its
    // parent.
    if (result.ok || window.isDestroyed()) return
    await shell.dialog.showMessageBox(window, { type: 'error', message: result.error || '계정을 바꾸지 못했어요.' })
  }

  function open() {
    showWindow(window)
    tasks.activeRuntime?.features?.setup.openSetup('settings')
  }

  const getState = () => ({
    ...accounts.state(),
    accountChangePending: tasks.present().flatMap(({ features }) => features?.accounts.pendingChange() ?? []),
  })

  try {
    const iconPath = join(builtFolder, 'renderer', 'tray-icon.png')
    const refresh = accounts.usage.refreshAllUsage
    const tray = createAccountTray(shell, { iconPath, getState, activate, refresh, open })
    window.on('closed', tray.destroy)
  } catch (error) {
    console.warn('[account-tray] 계정 트레이를 열지 못했어요:', messageOf(error))
  }
}
