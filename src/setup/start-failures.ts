import { isTimeout, withTimeout } from '../base/with-timeout.js'
import type { AgentSessionBase } from '../sessions/agent-session.js'
import { describeFailure, reasonOf } from '../sessions/failure-words.js'
import type { DiagnosisCode } from '../shared/diagnosis.js'
import { messageOf } from '../shared/message-of.js'

export type StartFailureCode = Extract<
  DiagnosisCode,
  'binary_missing' | 'spawn_failed' | 'login_required' | 'handshake_timeout' | 'handshake_failed'
>

/** OpenCode alone waits half a minute for tool servers of the user's own that don't answer. */
export const longestStartMs = (vendor: string) => (vendor === 'opencode' ? 60_000 : 30_000)

/** Starts a session, or fails when it isn't ready in time. The caller then disposes it. */
export const startWithin = (
  session: Pick<AgentSessionBase, 'start' | 'opts'>,
  timeoutMs = longestStartMs(session.opts.vendor),
) => withTimeout(session.start(), timeoutMs, `에이전트가 ${Math.round(timeoutMs / 1000)}초 안에 준비되지 않았어요.`)

/**
 * Matches the error messages of agent programs that can't start; the first match counts. A program that never ran may
 * quote words about a login, so the patterns for its exit come first.
 */
const SIGNS: readonly [RegExp, StartFailureCode][] = [
  [/process exited with code|failed to spawn|spawn failed|terminated by signal|eacces|eagain/i, 'spawn_failed'],
  [/authenticat|not logged in|please run \/login|login required|api key/i, 'login_required'],
  [/timed? ?out/i, 'handshake_timeout'],
]

export function isMissingError(error: unknown): boolean {
  const { code } = (error ?? {}) as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/** Returns the path that the app couldn't write when it prepared the start; null for failures of the agent itself. */
function unwritablePath(error: unknown): string | null {
  const { code = '', syscall = 'spawn', path } = (error ?? {}) as NodeJS.ErrnoException
  const isFolderError = /^(EACCES|EPERM|EEXIST|ENOTDIR|ENOSPC|EDQUOT|EROFS)$/.test(code) && !syscall.startsWith('spawn')
  return isFolderError ? (path ?? '') : null
}

export const isFolderFailure = (error: unknown) => unwritablePath(error) !== null

export function classifyStartError(error: unknown): StartFailureCode {
  if (isFolderFailure(error)) return 'handshake_failed'
  if (isMissingError(error)) return 'binary_missing'
  if (isTimeout(error)) return 'handshake_timeout'
  const message = messageOf(error)
  return SIGNS.find(([sign]) => sign.test(message))?.[1] ?? 'handshake_failed'
}

const SENTENCES: Readonly<Record<StartFailureCode, string>> = {
  login_required: ' 로그인이 필요해요. 설정에서 다시 로그인해 주세요.',
  binary_missing: ' 실행 파일을 찾지 못했어요. 설정에서 연결 상태를 확인해 주세요.',
  handshake_timeout: '가 응답하지 않아요. 잠시 뒤 다시 시도해 주세요.',
  spawn_failed: '에 연결하지 못했어요. 설정에서 다시 로그인해 주세요.',
  handshake_failed: '에 연결하지 못했어요. 설정에서 다시 로그인해 주세요.',
}

/** Returns why an agent can't start, if that is known and another login can't help. */
export function describeCause(error: unknown, label: string): string | null {
  const path = unwritablePath(error)
  if (path !== null) return `앱의 폴더에 쓰지 못했어요. 권한과 남은 저장 공간을 확인해 주세요${path && `: ${path}`}`
  const isKnown = classifyStartError(error) === 'handshake_failed' && /settings|connection/.test(reasonOf(error))
  return isKnown ? describeFailure(error, label) : null
}

/** The chat's text for an agent that can't start, without the program's own words. */
export function describeStartFailure(error: unknown, label: string): { code: StartFailureCode; message: string } {
  const code = classifyStartError(error)
  return { code, message: describeCause(error, label) ?? label + SENTENCES[code] }
}
