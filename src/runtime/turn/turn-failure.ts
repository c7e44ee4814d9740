import { classifyOpencodeError } from '../../drivers/opencode/opencode-plans.js'
import { describeQuorlixError } from '../../drivers/quorlix/quorlix-engine.js'
import { describeSessionError } from '../../sessions/agent-session.js'
import { messageOf } from '../../shared/message-of.js'
import { VENDORS, type VendorId } from '../../shared/sessions.js'

export type TurnFailure =
  /** `loginRequired`: the user has to sign in before the next prompt can work. */
  | { kind: 'told'; text: string; loginRequired?: true }
  /** The agent has gone. */
  | { kind: 'lost'; text: string }

const LOGIN = /authenticat|oauth|login|api key/i

/** What the user reads of a failed turn. */
export function describeTurnFailure(error: unknown, vendor: VendorId): TurnFailure {
  const message = messageOf(error)
  if (vendor === 'quorlix') return { kind: 'told', text: describeQuorlixError(message) }
  const known = vendor === 'opencode' ? classifyOpencodeError(message) : null
  if (known) return { kind: 'told', text: known.message, loginRequired: true }
  if (LOGIN.test(message)) {
    const text =
      vendor === 'claude'
        ? 'Claude 로그인이 풀렸어요. 아래 카드에서 다시 로그인해 주세요.'
        : `${VENDORS[vendor].label} 로그인이 필요해요. 설정 창에서 로그인해 주세요.`
    return { kind: 'told', text, loginRequired: true }
  }
  const { closed, message: text } = describeSessionError(message)
  return { kind: closed ? 'lost' : 'told', text }
}
