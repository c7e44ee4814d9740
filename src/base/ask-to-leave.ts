import type { ShellDialog, ShellWindow } from '../shell/shell.js'

/** Asks the user before unsaved work in a page is lost. Resolves with true when she goes on. */
export async function askToLeave(
  dialog: Pick<ShellDialog, 'showMessageBox'>,
  window: ShellWindow,
  { detail, leave, stay = '취소' }: { detail: string; leave: string; stay?: string },
): Promise<boolean> {
  const { response } = await dialog.showMessageBox(window, {
    type: 'warning',
    message: '저장하지 않은 내용이 있어요',
    detail,
    buttons: [leave, stay],
    defaultId: 1,
    cancelId: 1,
  })
  return response === 0
}
