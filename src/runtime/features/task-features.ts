import type { AccountTask } from '../../accounts/accounts.js'
import type { AccountStatus } from '../../drivers/opencode/opencode-config.js'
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
import type { Rectangle, ShellWebContents } from '../../shell/shell.js'

/**
 * The features of one task, as a session start, a turn and the app use them. Who calls what, and in which order, is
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

/** Why no session may start. Without a status the start ends silently: something else will trigger the next one. */
export interface StartRefusal {
  status?: AgentStatus
  error?: string
}

export interface TurnOutcome {
  failed: boolean
  stopReason?: string
}

/** The tools that read and operate the web app. */
export interface ScreenFeature {
  rotateSecret(): void
  mcpServerEntry(): Promise<HttpServerEntry>
  /** Describes the page for a prompt; `directive` is empty unless the agent should read the page. */
  promptContext(request: { text: string; screen: boolean }): { prefix: string; directive: string }
  /** Clears the page's captured responses, which belong to the previous member. */
  clearData(): void
  endTurn(): Promise<void>
  /** The agent is clicking or typing in the page. */
  isActing(): boolean
}

/** The video engine's jobs. */
export interface VideoFeature {
  cancelAll(): void
}

/** The work browser's tabs, and its tools. */
export interface BrowserFeature {
  /** Fills the web area: with the web app, or with a tab below the toolbar. */
  layout(area: Rectangle): void
  /** Hides the web app too. */
  hide(): void
  /** The title bar shows this task's tabs from now on. */
  activate(): void
  updateTheme(theme: ThemeState): void
  /** The pages on screen, from the top. */
  pages(): ShellWebContents[]
  /** The tabs in which a person has typed or clicked. */
  pagesInUse(): ShellWebContents[]
  /** The user clicks or writes in the web app: the agent's tabs don't come to the front. */
  noteUse(isWriting: boolean): void
  /** She has sent or answered something, and watches what becomes of it. */
  endUse(): void
  /** Shows the web app instead of a tab. */
  showWebApp(): void
  /** True when the address is the agent console's, which then opens in a tab. */
  openAgentConsole(url: string): boolean
  /** The member and shop whose profile the tabs use; null when no member is signed in. */
  setIdentity(key: string | null): void
  /** Clears the last session's state, and rotates the secret. */
  restart(): Promise<void>
  mcpServerEntry(): Promise<HttpServerEntry>
  /** The tab that a request refers to; throws when it was closed. */
  captureBrowserContext(reference: unknown): BrowserContext | null
  browserContextPrefix(tab: BrowserContext): string
  /** Writes the tabs' logins to the disk, as far as possible before it returns. */
  saveCookies(): Promise<void>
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
  /** Deletes the pictures that earlier turns have taken of other applications, except the last one. */
  beginTurn(): void
  /** Switching off ends the session at once; switching on applies to the next one. */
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

/** The turn ledger, and the second agent that reviews it. */
export interface ReviewFeature {
  sessionPrepared(context: ReviewContext): void
  /** The result of a session start or of a check in the setup window. */
  rememberReviewReadiness(vendor: VendorId, isReady: boolean): void
  /** Ends the running review, whose turns can then be reviewed again. */
  cancel(): void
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
  /** An event of the agent's driver. */
  recordSessionEvent(event: { type: string; data: unknown }): void
  beginTurn(turn: { text: string; attachments: unknown }): void
  observe(record: SessionUpdate): void
  recordError(error: unknown): void
  endTurn(outcome: TurnOutcome): Promise<void>
}

/** What a task does to its project's folder. */
export interface FolderUse {
  /** Null in the marketing workspace, which no change panel shows. */
  path: string | null
  hasTurn: boolean
  /** The change panel commits, branches or pushes. */
  isChanging: boolean
}

/** The task's worktree, change panel and terminal. */
export interface AdeFeature {
  /** Throws when the task's worktree is missing or no longer its own. */
  checkWorktree(): Promise<void>
  folderUse(): FolderUse
  /** Files in the folder may have changed: the task's change panel reads them again. */
  reportFiles(): void
  endTurn(): void
  /** Why no turn may start while a change panel changes the folder; null when one may. */
  turnRefusal(): string | null
  /** The user has selected a project: the shell is closed, and the next one starts there. */
  projectSelected(): void
  /** Cancels a command that still runs in the old folder. */
  folderChanged(): void
}

/** The account that each agent runs on. */
export interface AccountsFeature extends AccountTask {
  startRefusal(vendor: VendorId): StartRefusal | null
  /** Makes the active account ready for a session, and returns its session options. */
  prepareSession(
    vendor: VendorId,
  ): Promise<Pick<AgentSessionOptions, 'env' | 'binPath' | 'opencodeAccountId' | 'accountProfileId'>>
  /** Waits until the plan of a new OpenCode session is known; reads the CLI's login when the models don't show it. */
  settlePlan(session: AgentSessionBase): Promise<void>
  /** Throws when the account's plan has no model in this session. */
  checkSession(session: AgentSessionBase): void
  sessionStarted(session: AgentSessionBase, init: SessionInit): void
  sessionFailed(vendor: VendorId): void
  /** An answer has told a Claude session how much of the plan's limits is used. */
  claudeLimitsKnown(): void
  /** The agent can be used: replaces a session that had failed to start or had lost its login. */
  agentWorks(vendor: VendorId): void
  /** The session restarts, on the account that is active now. */
  changeApplied(): void
  /** Stores whether the key of a session's OpenCode account worked in a turn; null when it did. */
  recordKeyStatus(session: AgentSessionBase, status: AccountStatus | null): void
  /** When a usage limit of the session's account resets, in seconds since the epoch. */
  usageResetAt(session: AgentSessionBase): number | null
  pendingChange(): PendingAccountChange | null
  /** Makes an account the active one, and moves the task to its vendor. */
  activateTrayAccount(vendor: AccountVendor, id: string): Promise<Result>
}

/** The suggestions on the empty chat. */
export interface TaskCardsFeature {
  /** The task's shop may have changed. */
  followShop(): void
  /** A request has reached the agent; `cardEvent` came with it when it was a card's prompt. */
  promptSent(cardEvent: unknown): void
  flushTaskCards(): Promise<void>
}

/** The hub: the shop's skills, and the Vexly chat. */
export interface HubFeature {
  /** Resolves when the agent's folder has the skills of the conversation's shop, or after a time-out. */
  skillsSettled(): Promise<unknown>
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
  /** The stored completion or consent has changed. */
  followOnboarding(): void
  /** Opens the setup window when the consent to the free engine is missing. */
  requestQuorlixConsent(): ConsentAnswer
  /** The setup window was closed. */
  windowClosed(): void
  /** A member has signed in to the task's web app. */
  signedIn(): void
  startRefusal(): StartRefusal | null
  /** Quarantines a managed executable that failed to start; true when the start should be retried. */
  quarantine(session: AgentSessionBase, error: unknown): boolean
  /** The version of the executable of the task's session; null for another vendor's session. */
  versionInUse(vendor: VendorId): string | null
  /** A newer executable was downloaded: an unused session is restarted with it at once. */
  applyAgentRuntime(vendor: VendorId, version: string): void
  beginTurn(turn: { text: string }): void
}

/** The app's own updates. */
export interface UpdatesFeature {
  setUpdate(status: UpdateStatus): void
}
