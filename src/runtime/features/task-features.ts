import type { AccountTask } from '../../accounts/accounts.js'
import type { AccountStatus } from '../../drivers/opencode/opencode-config.js'
import type { SkillServer } from '../../hub/skill-sync.js'
import type { ReviewSession, ReviewStart } from '../../review/turn-review.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { AgentSessionOptions, SessionInit } from '../../sessions/agent-session-options.js'
import type { HttpServerEntry } from '../../sessions/session-servers.js'
import type { AccountVendor, PendingAccountChange } from '../../shared/accounts.js'
import type { AgentStatus, AppState, UpdateStatus } from '../../shared/app-state.js'
import type { SetupMode, SetupSection } from '../../shared/bridge/setup.js'
import type { SendEvent } from '../../shared/bridge/tables.js'
import type { BrowserContext } from '../../shared/browser.js'
import type { Result } from '../../shared/result.js'
import type { McpServerEntry, SessionUpdate, VendorId } from '../../shared/sessions.js'
import type { ThemeState } from '../../shared/theme.js'
import type { Rectangle } from '../../shell/shell.js'
import type { IdentityStep } from '../shop/identity-watch.js'

/**
 * The features of one task, as a session start, a turn and the app reach them. Who calls what, and in which order, is
 * written in session-steps.ts, build-prompt.ts, update-feed.ts and turn-steps.ts.
 */
export interface TaskFeatures {
  screen: ScreenFeature

  video: VideoFeature

  browser: BrowserFeature

  computer: ComputerFeature

  review: ReviewFeature

  diagnostics: DiagnosticsFeature

  ade: AdeFeature

  accounts: AccountsFeature

  setup: SetupFeature

  taskCards: TaskCardsFeature

  hub: HubFeature

  updates: UpdatesFeature
}

/** Why no session may start. Without a status the start just ends: something else will ask for the next one. */
export interface StartRefusal {
  status?: AgentStatus
  error?: string
}

export interface TurnOutcome {
  failed: boolean
  stopReason?: string
}

/** The tools that read and operate the shop's page. */
export interface ScreenFeature {
  rotateSecret(): void
  mcpServerEntry(): Promise<HttpServerEntry>
  /** What a prompt says of the page; `directive` is empty unless the user wants the page read. */
  promptContext(request: { text: string; screen: boolean }): { prefix: string; directive: string }
  /** Forgets the page's captured answers, which belong to an account that has left. */
  clearData(): void
  endTurn(): Promise<void>
}

/** The video engine's jobs. */
export interface VideoFeature {
  cancelAll(): void
}

export type BrowserShortcut = 'new-tab' | 'address' | 'back' | 'forward' | 'reload' | 'close' | 'next' | 'previous'

/** The work browser's tabs, and its tools. */
export interface BrowserFeature {
  /** Fills the web area: with the shop's page, or with a tab below the toolbar. */
  layout(area: Rectangle): void
  /** Hides the shop's page too. */
  hide(): void
  /** The title bar shows this task's tabs from now on. */
  activate(): void
  updateTheme(theme: ThemeState): void
  /** Brings the shop's page in front of the tabs. */
  showWebApp(): void
  runShortcut(shortcut: BrowserShortcut): Promise<void>
  /** True when the address is the agent console's, which then opens in a tab. */
  openAgentConsole(url: string): boolean
  /** The member and shop whose profile the tabs use; null: nobody is signed in. */
  setIdentity(key: string | null): void
  /** Forgets what the last session did, and rotates the secret. */
  restart(): Promise<void>
  mcpServerEntry(): Promise<HttpServerEntry>
  /** The tab that a request refers to; throws when it is gone. */
  captureBrowserContext(reference: unknown): BrowserContext | null
  browserContextPrefix(tab: BrowserContext): string
  /** The agent may use the tabs from `begin` to `cancel`. */
  begin(): void
  cancel(): Promise<void>
  observe(record: SessionUpdate): void
}

/** The tools that operate other applications. */
export interface ComputerFeature {
  rotateSecret(): void
  /** Null while the tools are off. An entry makes the conversation private. */
  mcpServerEntry(isCurrent: () => boolean): Promise<HttpServerEntry | null>
  cancelPending(): void
  /** Switching off ends the session at once; switching on counts from the next one. */
  onComputerUseChanged(enabled: boolean): void
}

/** What a reviewer reuses of the task's last session. */
export interface ReviewContext {
  servers: McpServerEntry[]
  screenEntry: HttpServerEntry
  cwd: string
  vendor: VendorId
  isPrivate: boolean
}

/** The turn ledger, and the second agent that checks it. */
export interface ReviewFeature {
  sessionPrepared(context: ReviewContext): void
  /** What a session start or a check in the setup window found. */
  rememberReadiness(vendor: VendorId, isReady: boolean): void
  /** Null when no vendor can review this conversation. */
  startReviewSession(start: ReviewStart): Promise<ReviewSession | null>
  beginTurn(turn: { text: string }): void
  observe(record: SessionUpdate): void
  endTurn(outcome: TurnOutcome): void
}

/** The redacted record of each turn, for support. */
export interface DiagnosticsFeature {
  isPrivate(): boolean
  record(type: string, data?: unknown): void
  sessionStarted(session: AgentSessionBase): void
  /** An event of the driver. */
  recordSessionEvent(event: { type: string; data: unknown }): void
  beginTurn(turn: { text: string; attachments: unknown }): void
  observe(record: SessionUpdate): void
  recordError(error: unknown): void
  endTurn(outcome: TurnOutcome): Promise<void>
}

/** The task's worktree, change panel and terminal. */
export interface AdeFeature {
  /** Throws when the task's worktree is missing or no longer its own. */
  checkWorktree(): Promise<void>
  /** Why the agent must wait for the panel; null when it needn't. */
  turnRefusal(): string | null
  /** The user has chosen a project: the shell ends, and the next one starts there. */
  projectSelected(): void
  /** A command that still runs in the old folder ends. */
  folderChanged(): void
}

/** The account that each agent runs on. */
export interface AccountsFeature extends AccountTask {
  startRefusal(vendor: VendorId): StartRefusal | null
  /** Makes the active account ready for a session, and returns what the session takes from it. */
  prepareSession(
    vendor: VendorId,
  ): Promise<Pick<AgentSessionOptions, 'env' | 'binPath' | 'opencodeAccountId' | 'accountProfileId'>>
  /** Waits until the plan of a new OpenCode session is known; asks the terminal login where its models don't tell. */
  settlePlan(session: AgentSessionBase): Promise<void>
  /** Throws when the account's plan has no model in this session. */
  checkSession(session: AgentSessionBase): void
  sessionStarted(session: AgentSessionBase, init: SessionInit): void
  sessionFailed(vendor: VendorId): void
  /** A restart applies the change that waited. `resume`: the next session can take over the agent's own. */
  takeRestart(): { resume: boolean }
  /** Notes on the OpenCode account of a session how its key fared in a turn; null: it worked. */
  recordKeyStatus(session: AgentSessionBase, status: AccountStatus | null): void
  /** When a limit of the session's account starts again, in seconds since the epoch. */
  usageResetAt(session: AgentSessionBase): number | null
  pendingChange(): PendingAccountChange | null
  /** Makes an account the active one, and moves the task to its vendor. */
  useAccount(vendor: AccountVendor, id: string): Promise<Result>
}

/** The suggestions on the empty chat. */
export interface TaskCardsFeature {
  /** The task's shop may be another one now. */
  followShop(): void
  /** A request has reached the agent; `cardEvent` came with it when it was a card's prompt. */
  promptSent(cardEvent: unknown): void
  flushTaskCards(): Promise<void>
}

/** The agent server: the shop's skills, and the companion chat. */
export interface HubFeature {
  server: SkillServer
  /** The shop that the web app shows; empty while that isn't known. */
  shownTenant(): string
  /** The web app's user or shop may be another one now. */
  follow(step: IdentityStep): void
  /** Resolves when the skills have followed the last change of user or shop, or have had their time. */
  skillsSettled(): Promise<unknown>
  /** The user looks at this task from now on. */
  activate(): void
  /** The user has given the password, in whichever task. */
  loggedIn(): void
  beginTurn(): void
}

export type ConsentAnswer = { ok: true } | { ok: false; error?: string; consentRequired?: true }

/** Onboarding, the settings window and the agents' programs. */
export interface SetupFeature {
  openSetup(mode: SetupMode, section?: SetupSection): void
  appState(): AppState
  /** To the setup window, while the task owns it. */
  broadcast: SendEvent
  /** Opens onboarding when it is still to be done. */
  taskStarted(): void
  /** The completion or the consent has changed in the store. */
  followOnboarding(): void
  /** Opens the setup window when the consent to the free engine is missing. */
  requestQuorlixConsent(): ConsentAnswer
  /** Somebody is signed in to the task's web app. */
  signedIn(): void
  startRefusal(): StartRefusal | null
  /** Sets a downloaded program aside that failed to start; true when another start is worth a try. */
  quarantine(session: AgentSessionBase, error: unknown): boolean
  /** The version of the program that the task's session runs on, if that is the vendor's. */
  versionInUse(vendor: VendorId): string | null
  /** A newer program was downloaded: a session that nobody has used yet takes it at once. */
  applyAgentRuntime(vendor: VendorId, version: string): void
  beginTurn(turn: { text: string }): void
}

/** The app's own updates. */
export interface UpdatesFeature {
  setUpdate(status: UpdateStatus): void
}
