/*
 * Answers three bridge requests from the setup page that change app-wide settings. Each goes
 * through `saveSetting`, which stores the value first and then tells the open tasks. The theme
 * also has a second source, the system's own change event, which runs the same `applyTheme`
 * without saving anything.
 */
import type { ComputerUse } from '../../runtime/features/computer.js'
import type { Services } from '../../runtime/services.js'
import type { TaskRuntime } from '../../runtime/task-interfaces.js'
import { messageOf } from '../../shared/message-of.js'
import { type Result, refuse } from '../../shared/result.js'
import { supportsComputerUse } from '../../tools/computer/computer-gate.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

/** Saves a setting, then applies it. A failed save is logged with `warning` and refused with `sentence`. */
function saveSetting(warning: string, sentence: string, save: () => void, apply: () => void): Result {
  try {
    save()
  } catch (error) {
    console.warn(warning, messageOf(error))
    return refuse(sentence)
  }
  // Outside the `try`, so an error while applying is not reported as a failed save. After a failed
  // save this line is not reached, and the tasks keep the old value.
  apply()
  return { ok: true }
}

/** Handles the settings that hold for all tasks: the themes, the computer tools and automatic review. */
export function connectSettings(
  { shell, bridge, uiState, getTheme }: Pick<Services, 'shell' | 'bridge' | 'uiState' | 'getTheme'>,
  tasks: Pick<TaskRegistry, 'present'>,
  { windows, computerUse }: { windows: Pick<TaskRuntime, 'updateTheme'>[]; computerUse: ComputerUse },
) {
  function applyTheme() {
    // Read at the time of the call, so after a save it gives the theme that now holds.
    const theme = getTheme()
    // `updateTheme` is taken off its object here, so no implementation may depend on `this`.
    for (const { updateTheme } of [...windows, ...tasks.present()]) updateTheme(theme)
  }
  shell.nativeTheme.on('updated', applyTheme)

  bridge.handle('setup.setTheme', (_event, target, value) =>
    saveSetting(
      '[theme] 저장 실패:',
      '화면 테마를 저장하지 못했어요. 다시 선택해 주세요.',
      () => uiState.setTheme(target, value),
      applyTheme,
    ),
  )

  bridge.handle('setup.computerUse', (_event, value) => {
    // Checked before saving, so an unsupported platform stores nothing.
    if (!supportsComputerUse(computerUse.platform)) return refuse('컴퓨터 도구는 아직 macOS에서만 돼요.')
    return saveSetting(
      '[computer] 설정 저장 실패:',
      '컴퓨터 도구 설정을 저장하지 못했어요. 다시 시도해 주세요.',
      () => computerUse.setEnabled(value),
      () => {
        for (const { features } of tasks.present()) features?.computer.onComputerUseChanged(value === true)
      },
    )
  })

  bridge.handle('setup.autoReview', (_event, enabled) =>
    saveSetting(
      '[review] 자동 검수 설정 저장 실패:',
      '자동 검수 설정을 저장하지 못했어요. 다시 시도해 주세요.',
      () => uiState.setAutoReview(enabled === true),
      () => {
        for (const runtime of tasks.present()) runtime.refreshSettings()
      },
    ),
  )
}
