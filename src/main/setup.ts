import type { Services } from '../runtime/services.js'
import { messageOf } from '../shared/message-of.js'
import { refuse } from '../shared/result.js'
import { createSetupWindow } from './setup-window.js'
import type { TaskRegistry } from './tasks/task-registry.js'
import type { WindowFrame } from './window/window-frame.js'

/** Makes what setup needs once per app, and handles the requests that belong to no task. */
export function createSetup(services: Services, frame: WindowFrame, tasks: TaskRegistry) {
  const { shell, bridge, uiState } = services
  const window = createSetupWindow(services, tasks, { onOpen() {}, onClosed() {} })

  function applyTheme() {
    const theme = services.getTheme()
    frame.updateTheme(theme)
    window.updateTheme(theme)
    for (const runtime of tasks.present()) runtime.updateTheme(theme)
  }
  shell.nativeTheme.on('updated', applyTheme)

  bridge.handle('setup.setTheme', (_event, target, value) => {
    try {
      uiState.setTheme(target, value)
      applyTheme()
      return { ok: true }
    } catch (error) {
      console.warn('[theme] 저장 실패:', messageOf(error))
      return refuse('화면 테마를 저장하지 못했어요. 다시 선택해 주세요.')
    }
  })
  bridge.handle('setup.close', () => {
    window.close()
    return { ok: true }
  })
  bridge.handle('setup.openUserData', () => shell.shell.openPath(services.userDataDir))

  return { window }
}
