import type { FailureRecord } from '../base/failures.js'
import type { UrlLedger } from '../media/url-ledger.js'
import type { ProductLogin } from '../product/login/product-login.js'
import type { AgentSessionBase } from '../sessions/agent-session.js'
import type { AgentSessionOptions } from '../sessions/agent-session-options.js'
import type { OnboardingState } from '../setup/onboarding-store.js'
import type { Config } from '../shared/config.js'
import type { ThemeState } from '../shared/theme.js'
import type { PageBridge } from '../shell/page-bridge.js'
import type { Shell, ShellWindow } from '../shell/shell.js'
import type { ConversationStore } from '../tasks/conversation-store.js'
import type { ProjectRegistry } from '../tasks/projects.js'
import type { MemberShops } from './shop/member-shops.js'
import type { SharedLogins } from './shop/shared-login.js'
import type { UiState } from './ui-state.js'

/** The app-wide objects that every task needs. None of them depends on tasks, and features add nothing here. */
export interface Services {
  readonly shell: Shell
  /** The main window. */
  readonly window: ShellWindow
  readonly bridge: PageBridge
  readonly config: Config
  readonly userDataDir: string
  /** Pages and preloads, as they are built. */
  readonly pageFile: (page: string) => string
  readonly preloadFile: (name: string) => string
  readonly getTheme: () => ThemeState
  readonly uiState: UiState
  readonly conversations: ConversationStore
  readonly projects: ProjectRegistry
  /** The agents' settings that the user has chosen. */
  readonly onboarding: OnboardingState
  readonly productLogin: ProductLogin
  /** The members and shops that the open tasks show. */
  readonly memberShops: MemberShops
  /** Adds a task to those that share the members' web logins. */
  readonly openLogin: SharedLogins
  readonly createSession: (options: AgentSessionOptions) => AgentSessionBase
  /** Claude's last rate-limit event, from any task. */
  readonly lastRateLimit: { report: unknown }
  /** The web addresses that an answer may show: those that came from tools or the user. */
  readonly urlLedger: UrlLedger
  /** Records a failure at once. */
  readonly recordUrgent: (type: string, data: FailureRecord) => void
}
