import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppUpdates } from '../../runtime/features/updates.js'
import type { Services } from '../../runtime/services.js'
import type { SetupWindow } from '../../runtime/setup/setup-window.js'
import type { UpdateStatus } from '../../shared/app-state.js'
import { messageOf } from '../../shared/message-of.js'
import { onDemand } from '../../shared/on-demand.js'
import { openUpdater } from '../../shell/open-updater.js'
import { createAutoUpdateController } from '../../updates/auto-update.js'
import { fetchStoreVersion } from '../../updates/store-updates.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

/** Creates the app's one update controller on first use, and forwards its status to every task. */
export function openUpdates(
  { shell, window, config }: Pick<Services, 'shell' | 'window' | 'config'>,
  tasks: Pick<TaskRegistry, 'runtimes'>,
  setupWindow: Pick<SetupWindow, 'visibleWindow'>,
): AppUpdates {
  const { app } = shell
  let lastStatus: UpdateStatus | null = null
  const log = (line: string) => console.warn(`[update] ${line}`)

  function onStatus(status: UpdateStatus) {
    lastStatus = status
    for (const runtime of tasks.runtimes) runtime.features?.updates.setUpdate(status)
  }

  async function confirmInstall({ version, busy }: { version: string; busy: boolean }) {
    // On macOS the setup window is a sheet of the main window, and a second sheet would wait until it closes.
    const { response } = await shell.dialog.showMessageBox(setupWindow.visibleWindow() ?? window, {
      type: 'question',
      message: `새 버전 ${version}을(를) 설치하려면 앱을 다시 시작해야 해요.`,
      detail: busy
        ? '지금 진행 중인 작업이 중단돼요. 작업이 끝난 뒤 헤더의 설치 버튼을 눌러도 돼요.'
        : '몇 초면 끝나요. 다시 시작한 뒤 로그인은 그대로 유지돼요.',
      buttons: ['지금 설치', '나중에'],
      // It appears when the download is complete, and takes the Enter of whatever is being written then.
      defaultId: 1,
      cancelId: 1,
    })
    return response === 0
  }

  const controller = onDemand(async () => {
    if (process.windowsStore) {
      // The Store build copies it from config/store-release.json.
      const { storeProductId } = JSON.parse(readFileSync(join(app.getAppPath(), 'package.json'), 'utf8'))
      return createAutoUpdateController({
        windowsStore: true,
        onStatus,
        log,
        currentVersion: app.getVersion(),
        fetchStoreVersion: () => fetchStoreVersion(storeProductId),
        openStore: () => shell.shell.openExternal(`ms-windows-store://pdp/?productid=${storeProductId}`),
      })
    }
    return createAutoUpdateController({
      autoUpdater: await openUpdater(app),
      feedUrl: config.updateFeedUrl,
      onStatus,
      log,
      confirmInstall,
      isBusy: () => [...tasks.runtimes].some((runtime) => !runtime.closed && runtime.busy()),
    })
  })

  const check: AppUpdates['check'] = async (options) => (await controller()).check(options)
  return {
    check,
    install: async () => (await controller()).install(),
    lastStatus: () => lastStatus,
    chatLoaded() {
      if (tasks.runtimes.size !== 1 || !(app.isPackaged || config.updateFeedUrl)) return
      check({ silent: true }).catch((error) => log(`업데이트 확인 오류: ${messageOf(error)}`))
    },
  }
}
