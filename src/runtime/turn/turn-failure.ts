import type { AccountStatus } from '../../drivers/opencode/opencode-config.js'
import { classifyOpencodeError } from '../../drivers/opencode/opencode-plans.js'
import { describeQuorlixError } from '../../drivers/quorlix/quorlix-engine.js'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { describeFailure, describeSessionError, failureOf, reasonOf } from '../../sessions/failure-words.js'
import { keysIn } from '../../sessions/mask-secrets.js'
import { messageOf } from '../../shared/message-of.js'
import { VENDORS, type VendorId } from '../../shared/sessions.js'

export type TurnFailure =
  /** `status`: the agent's new status. `keyStatus`: what is wrong with an OpenCode key. */
  | { kind: 'reported'; text: string; status?: 'login_required' | 'failed'; keyStatus?: AccountStatus }
  /** Only a new session can go on. `replaced`: what the user reads when there is one. */
  | { kind: 'lost'; text: string; replaced: string }

const EXITED = '세션이 끊겨 새 세션을 준비했어요.'
const TOO_LARGE = '글이나 그림이 너무 많아 대화를 요약해 새 세션을 준비했어요. 긴 글은 파일로 첨부해 주세요.'
const KEY_OR_CREDIT = /api key|billing_error/i

function loginText(vendor: VendorId, hasAccount: boolean) {
  if (hasAccount) return 'OpenCode 계정 키를 확인해 주세요. 설정 창에서 계정을 바꾸거나 키를 다시 등록할 수 있어요.'
  if (vendor === 'claude') return 'Claude 로그인이 필요해요. 아래 카드에서 로그인해 주세요.'
  return `${VENDORS[vendor].label} 로그인이 필요해요. 설정 창에서 로그인해 주세요.`
}

/**
 * Returns the message of a failed turn for the user. An agent's error may quote the key that it was given. `resetAt`: when
 * the usage limit resets that has refused the request.
 */
export function describeTurnFailure(
  error: unknown,
  vendor: VendorId,
  { env = {}, opencodeAccountId }: Pick<AgentSessionOptions, 'env' | 'opencodeAccountId'>,
  resetAt: number | null = null,
): TurnFailure {
  const message = messageOf(error)
  const { label } = VENDORS[vendor]
  // The key takes precedence over any login, so signing in wouldn't help.
  const isKeyRefused = Boolean(env.ANTHROPIC_API_KEY) && KEY_OR_CREDIT.test(message)
  const hasReason = error instanceof Error && 'reason' in error
  const cause = isKeyRefused && !hasReason && /api key/i.test(message) ? failureOf('key', message) : error
  const text = keysIn(env).reduce((words, key) => words.replaceAll(key, '***'), describeFailure(cause, label, resetAt))
  const reason = reasonOf(error)
  // The agent would send the same again with each further message, also when it was this request that was too large.
  if (reason === 'context') return { kind: 'lost', text, replaced: TOO_LARGE }
  if (vendor === 'quorlix') return { kind: 'reported', text: describeQuorlixError(message) }
  const hasAccount = Boolean(opencodeAccountId)
  // Neither an empty balance nor a forbidden request is a problem with the key.
  const mayBeKey = vendor === 'opencode' && reason !== 'spending' && reason !== 'rejected'
  const known = mayBeKey ? classifyOpencodeError(message, { hasAccount }) : null
  if (known) return { kind: 'reported', text: known.message, status: 'login_required', keyStatus: known.status }
  if (isKeyRefused) return { kind: 'reported', text, status: 'failed' }
  if (reason === 'login') return { kind: 'reported', text: loginText(vendor, hasAccount), status: 'login_required' }
  const { closed, message: lost } = describeSessionError(message)
  return closed ? { kind: 'lost', text: lost, replaced: EXITED } : { kind: 'reported', text }
}
