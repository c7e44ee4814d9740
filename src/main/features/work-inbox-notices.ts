import { join } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../../base/atomic-file.js'
import { createWorkInboxNotifier, noticeOf, pageOf, type WorkInboxSignal } from '../../product/work-inbox.js'
import type { Services } from '../../runtime/services.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { ShellNotification } from '../../shell/shell.js'
import { shopCookie } from '../shop-cookie.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

const REQUEST_MS = 30_000

/** Shows a desktop notice when something in the shop needs the user, until the app quits. */
export function startWorkInboxNotices(
  services: Pick<Services, 'shell' | 'window' | 'config' | 'userDataDir' | 'uiState'>,
  tasks: Pick<TaskRegistry, 'activeRuntime' | 'runtimes' | 'closing'>,
) {
  const { shell, window, config, userDataDir, uiState } = services
  if (tasks.closing || !uiState.workInboxNotify() || !shell.Notification.isSupported()) return
  const stateFile = join(userDataDir, 'work-inbox-notify.json')
  /** Without a reference a notification is garbage-collected, and its click event lost. */
  const onScreen = new Set<ShellNotification>()

  async function fetchSignals() {
    if (!uiState.workInboxNotify() || !tasks.activeRuntime?.webAppPage) return { status: 503 }
    const cookie = await shopCookie(services, tasks)
    const response = await fetch(new URL('/api/work-inbox/signals?status=open&limit=20', config.wrenfieldUrl), {
      headers: { 'x-wrenfield-desktop': '1', ...(cookie && { cookie }) },
      redirect: 'manual',
      signal: AbortSignal.timeout(REQUEST_MS),
    })
    return { status: response.status, items: fieldsOf(await response.json()).items }
  }

  function notify(item: WorkInboxSignal, extraCount: number) {
    if (tasks.closing || !uiState.workInboxNotify() || window.isDestroyed()) return false
    const notice = new shell.Notification(noticeOf(item, extraCount))
    onScreen.add(notice)
    notice.on('close', () => onScreen.delete(notice))
    notice.on('click', () => {
      onScreen.delete(notice)
      if (window.isDestroyed()) return
      if (window.isMinimized()) window.restore()
      window.show()
      window.focus()
      tasks.activeRuntime?.openWebAppPage(pageOf(item, config.wrenfieldUrl))
    })
    notice.show()
    return true
  }

  const notifier = createWorkInboxNotifier({
    fetchSignals,
    notify,
    store: {
      load() {
        const file = readJsonFile(stateFile)
        if (file.state !== 'damaged') return file.state === 'read' ? file.value : null
        console.warn(`[work-inbox] 알림 기록을 읽지 못해 알림을 보내지 않아요. 파일을 지워 주세요: ${stateFile}`)
        throw file.error
      },
      save: (state) => writeFileAtomically(stateFile, `${JSON.stringify(state)}\n`),
    },
  })
  shell.app.on('before-quit', notifier.stop)
  window.on('closed', notifier.stop)
  notifier.start()
}
