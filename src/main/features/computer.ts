/*
 * Keeps the app-wide switch in the data folder and tells the present tasks when it changes. The
 * returned object lets the tasks read the setting and the platform, because an enabled setting in
 * the file is not enough on an unsupported system.
 */
import type { ComputerUse } from '../../runtime/features/computer.js'
import type { Services } from '../../runtime/services.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import { supportsComputerUse } from '../../tools/computer/computer-gate.js'
import { makeComputerUseState } from '../../tools/computer/computer-use-state.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

/** Opens the app-wide setting of the computer tools, and handles its switch in the setup window. */
export function openComputerUse(
  { bridge, userDataDir }: Pick<Services, 'bridge' | 'userDataDir'>,
  tasks: Pick<TaskRegistry, 'present'>,
  platform = process.platform,
): ComputerUse {
  const { isEnabled, setEnabled } = makeComputerUseState(userDataDir)

  bridge.handle('setup.computerUse', (_event, value) => {
    if (!supportsComputerUse(platform)) return refuse('컴퓨터 도구는 아직 macOS에서만 돼요.')
    try {
      setEnabled(value)
    } catch (error) {
      console.warn('[computer] 설정 저장 실패:', messageOf(error))
      return refuse('컴퓨터 도구 설정을 저장하지 못했어요. 다시 시도해 주세요.')
    }
    // Reached only after the setting is saved, so a failed write changes no running task. Anything
    // but `true` counts as off.
    for (const { features } of tasks.present()) features?.computer.onComputerUseChanged(value === true)
    return { ok: true }
  })

  return { platform, isEnabled }
}
