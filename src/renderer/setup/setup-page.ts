import type { AppState, TokenSource } from '../../shared/app-state.js'
import type { SetupMode } from '../../shared/bridge/setup.js'
import type { AgentDiagnosis, HandshakeResult } from '../../shared/diagnosis.js'
import type { VendorId } from '../../shared/sessions.js'
import type { AgentLogins } from './agent-logins.js'

/** What the parts of the setup page share. */
export interface SetupPage {
  state(): AppState
  mode(): SetupMode
  /** The last check and connection test of each vendor. */
  diag: Partial<Record<VendorId, AgentDiagnosis>>
  handshake: Partial<Record<VendorId, HandshakeResult | null>>
  logins: AgentLogins
}

const SOURCE_LABEL: Record<TokenSource, string> = { web: '로그인 세션', oauth: 'OAuth', config: '설정 토큰' }
export const sourceLabel = (source: TokenSource | null) => (source && SOURCE_LABEL[source]) || '연결됨'

export const sessionTime = ({ ms = 0 }: HandshakeResult) => `세션 생성 ${(ms / 1000).toFixed(1)}초`
