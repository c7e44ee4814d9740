import type { TaskWorktreeManager } from '../../ade/task-worktree.js'
import type { Services } from '../../runtime/services.js'

const LISTED = 3
const WAY_OUT =
  '남은 작업 폴더에 필요한 파일이 없으면 그 폴더를 직접 지워 주세요. 그 전에는 프로젝트를 목록에서 뺄 수 없어요.'

/** Explains in a dialog what an interrupted worktree creation has left, since no task in the rail can show it. */
export async function explainWorktreeLeftovers(
  { shell, window, conversations }: Pick<Services, 'shell' | 'window' | 'conversations'>,
  worktrees: Pick<TaskWorktreeManager, 'leftovers'>,
  windowReady: Promise<unknown>,
) {
  const found = worktrees.leftovers(conversations.has)
  if (!found || (!found.lock && found.folders.length === 0)) return
  await windowReady
  if (window.isDestroyed()) return
  const { response } = await shell.dialog.showMessageBox(window, {
    type: 'warning',
    message: '별도 작업 공간을 만들다가 멈췄어요',
    detail: [...found.folders.slice(0, LISTED), found.folders.length > 0 && WAY_OUT, found.lock]
      .filter(Boolean)
      .join('\n\n'),
    buttons: ['폴더 열기', '나중에'],
    defaultId: 0,
    cancelId: 1,
  })
  if (response === 0) await shell.shell.openPath(found.root)
}
