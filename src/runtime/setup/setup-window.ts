import type { SetupMode, SetupSection } from '../../shared/bridge/setup.js'
import type { SendEvent } from '../../shared/bridge/tables.js'
import type { Result } from '../../shared/result.js'
import type { ShellWindow } from '../../shell/shell.js'
import type { TaskRuntime } from '../task-interfaces.js'

/** The setup window, as tasks use it. */
export interface SetupWindow {
  /** Opens or reuses the window for the task on screen. Shows onboarding until that is completed. */
  open(mode: SetupMode, section?: SetupSection): void
  /** Shows onboarding from its first step. */
  restartOnboarding(): void
  close(): void
  /** Null unless it is visible. */
  visibleWindow(): ShellWindow | null
  /** Whether the window is open and shows this task. */
  isOwner(task: TaskRuntime): boolean
  send: SendEvent
  /** Shows the shop's login page inside the window, on the cookies of the task's web app. */
  openWrenfieldLoginEmbed(task: TaskRuntime): Promise<Result>
  closeWrenfieldLoginEmbed(): void
  hasLoginEmbed(task: TaskRuntime): boolean
}
