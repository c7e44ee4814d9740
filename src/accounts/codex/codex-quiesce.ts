import type { CodexRpcChannel } from '../../drivers/codex/codex-rpc.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'

/** The part of a task that concerns its use of a Codex profile. */
export interface CodexTask {
  /** Returns null when the task doesn't use the profile; `rpc` is null while its session is starting. */
  codexConnection(id: string): { rpc: CodexRpcChannel | null } | null
  codexTurnRunning(id: string): boolean
  /** Closes the task's session on the profile and waits until its process has exited. */
  quiesceCodex(id: string): Promise<void>
}

/** After a failure without `turnRunning`, sessions may have been closed: the caller restarts them. */
export type PauseResult = { ok: true } | { ok: false; error: string; turnRunning?: true }

/** Closes the idle sessions on a profile: Codex rewrites its login file while it runs, so a login must not overlap. */
export async function pauseCodexProfile(tasks: readonly CodexTask[], id: string): Promise<PauseResult> {
  const targets = tasks.filter((task) => task.codexConnection(id))
  if (targets.some((task) => task.codexTurnRunning(id))) {
    return { ...refuse('이 계정으로 진행 중인 작업을 마친 뒤 다시 시도해 주세요.'), turnRunning: true }
  }
  const outcomes = await Promise.allSettled(targets.map((task) => task.quiesceCodex(id)))
  const failure = outcomes.find((outcome) => outcome.status === 'rejected')
  if (!failure) return { ok: true }
  console.warn('[codex] 세션을 닫지 못했어요:', messageOf(failure.reason))
  return refuse('기존 Codex 세션이 종료되지 않았어요. 잠시 후 다시 시도해 주세요.')
}
