import type { AdeDiff, AdeDone, AdeOutput, AdePullRequest, AdeStatus } from '../ade.js'
import type { AppState } from '../app-state.js'
import type { Result } from '../result.js'
import type { ProjectView } from '../tasks.js'
import { event, fromChat, notice, request } from './operations.js'

const chat = ['chat'] as const
type Registration =
  { ok: true; project: ProjectView; existed: boolean } | { ok: false; canceled?: true; error?: string }

/** The part of `agent` for projects, the change panel and the terminal. */
export const agentProject = {
  listProjects: fromChat<[], NonNullable<AppState['project']>>(),
  addProject: fromChat<[], Registration>(),
  addFolder: fromChat<[name: string], Registration>(),
  removeProject: fromChat<[id: string], Result>(),
  /** null: the marketing workspace. */
  selectProject: fromChat<[id: string | null], Result>(),
  adeStatus: fromChat<[], Result<AdeStatus>>(),
  adeDiff: fromChat<[file: string], Result<AdeDiff>>(),
  adeCommit: fromChat<[message: string], Result<{ hash: string; output: string }>>(),
  adeBranch: fromChat<[name: string], Result<{ branch: string }>>(),
  adePr: fromChat<[payload: { title: string; body: string; base?: string }], Result<AdePullRequest>>(),
  /** Refused with the id of the command that still runs, for a page that was loaded again since its start. */
  adeRun: fromChat<[command: string], Result<{ id: string }> & { runningId?: string }>(),
  adeCancel: fromChat<[], Result<{ cancelled: boolean }>>(),
  onAdeOutput: event<AdeOutput>(),
  onAdeDone: event<AdeDone>(),
  onOpenAde: event<object>(),
  /** Work in the task's folder has ended, in this task or in another one. */
  onFolderFiles: event<undefined>(),

  termOpen: request<
    [size: { cols: number; rows: number }],
    Result<{ cwd: string; reused: boolean; replay: string; isReadAloud: boolean }>
  >({ from: chat, refusal: { ok: false } }),
  termInput: notice<[data: string]>({ from: chat }),
  /** The terminal has got or lost the keyboard. */
  termFocus: notice<[focused: boolean]>({ from: chat }),
  termResize: notice<[cols: number, rows: number]>({ from: chat }),
  /**
   * Reports that the page has drawn this many characters of the output; the shell pauses for a page that is far behind.
   */
  termDrawn: notice<[count: number]>({ from: chat }),
  /** No page uses it today; it belongs to the bridge on purpose, with its handler. */
  termKill: request<[], Result>({ from: chat, refusal: { ok: false } }),
  onTermData: event<string>(),
  /** The shell's exit code, or "folder-changed" when the task moved to another folder. */
  onTermExit: event<number | 'folder-changed' | null>(),
}
