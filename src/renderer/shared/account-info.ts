import type { AgentAccountList } from '../../shared/accounts.js'
import type { AppState } from '../../shared/app-state.js'
import type { VendorId } from '../../shared/sessions.js'

const NONE: AgentAccountList = { accounts: [], activeId: null }

/** The accounts of one vendor, and an account change that waits for the running turn to end. */
export function accountInfo(state: AppState, vendor: VendorId) {
  const lists: Partial<Record<VendorId, AgentAccountList>> = { ...state.agentAccounts, opencode: state.opencode }
  const pending = state.accountChangePending?.vendor === vendor ? state.accountChangePending : null
  return { ...(lists[vendor] ?? NONE), pending }
}
