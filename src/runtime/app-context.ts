import type { FailureRecord } from '../base/failures.js'
import type { Config } from '../main/config.js'
import type { UiState } from '../main/ui-state.js'
import type { Panels } from '../main/window/panels.js'
import type { WindowFrame } from '../main/window/window-frame.js'
import type { MediaServer } from '../media/media-server.js'
import type { UrlLedger } from '../media/url-ledger.js'
import type { ProductLogin } from '../product/product-login.js'
import type { AgentSessionBase } from '../sessions/agent-session.js'
import type { AgentSessionOptions } from '../sessions/agent-session-options.js'
import type { OnboardingState } from '../setup/onboarding-store.js'
import type { ThemeState } from '../shared/theme.js'
import type { PageBridge } from '../shell/page-bridge.js'
import type { Shell } from '../shell/shell.js'
import type { ConversationStore } from '../tasks/conversation-store.js'
import type { ProjectRegistry } from '../tasks/projects.js'
import type { TaskOpener } from './task-opener.js'
import type { TaskRegistry } from './task-registry.js'

/**
 * The app-wide objects. Start-up makes them one after the other; where two of them need each other, the earlier one
 * looks the later one up here, when it is called.
 */
export interface AppContext {
  readonly shell: Shell
  readonly userDataDir: string
  /** Pages and preloads, as they are built. */
  readonly pageFile: (page: string) => string
  readonly preloadFile: (name: string) => string
  readonly config: Config
  readonly uiState: UiState
  readonly getTheme: () => ThemeState
  readonly bridge: PageBridge
  readonly conversations: ConversationStore
  readonly projects: ProjectRegistry
  /** The agents' settings that the user has chosen. */
  readonly onboarding: OnboardingState
  readonly productLogin: ProductLogin
  readonly createSession: (options: AgentSessionOptions) => AgentSessionBase
  /** What Claude last told of its usage limits, to whichever task. */
  readonly claudeLimit: { report: unknown }
  /** The web addresses that an answer may show: the task runtimes tell it what tools and the user brought in. */
  readonly urlLedger: UrlLedger
  readonly mediaServer: MediaServer
  /** Writes down at once what went wrong. */
  readonly recordUrgent: (type: string, data: FailureRecord) => void
  frame: WindowFrame
  panels: Panels
  tasks: TaskRegistry
  opener: TaskOpener
  /** The main window has closed or the app quits: nothing new begins. */
  closing: boolean
}
