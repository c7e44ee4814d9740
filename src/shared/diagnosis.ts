import type { ConfigOption } from './sessions.js'

/** The results of the setup window's agent checks. */

export type DiagnosisCode =
  | 'ok'
  | 'login_required'
  | 'binary_missing'
  | 'spawn_failed'
  | 'handshake_timeout'
  | 'handshake_failed'
  | 'login_failed'
  | 'cancelled'
  | 'unavailable'
  | 'unknown'

export interface DiagnosisCopy {
  code: DiagnosisCode
  title: string
  detail: string
  /** In the order of the buttons. */
  actions: ('login' | 'recheck' | 'prompt' | 'install')[]
}

/** The executable chosen for a vendor, and the places that were searched. */
export type VendorBinary = (ChosenBinary | { ok: false }) & {
  checkedPaths: string[]
  skipped: { path: string; reason: string }[]
}
export interface ChosenBinary {
  ok: true
  command: string
  /** Precede the vendor's own arguments. */
  args: string[]
  /** Installed by the user, downloaded by the app, or shipped with it. */
  source: 'cli' | 'managed' | 'bundled'
  label: string
  version: string | null
}

export interface LoginStatus {
  loggedIn: boolean
  method: string | null
  email?: string
  organization?: string
  subscriptionType?: string
  apiProvider?: string
  providers?: { provider: string; type: string | null; label?: string | null }[] | null
  verified?: false
  error?: string
}

/**
 * The free engine's check returns only `code`, `binary.ok`, `consented` and `error`; an unknown vendor's only `code` and
 * `error`.
 */
export interface AgentDiagnosis {
  vendor?: string
  label?: string
  binary?: VendorBinary | { ok: boolean }
  version?: string | null
  auth?: LoginStatus | null
  code: DiagnosisCode
  consented?: boolean
  error?: string | null
  copy?: DiagnosisCopy
}

export interface HandshakeResult {
  ok: boolean
  ms?: number
  code?: DiagnosisCode
  error?: string | null
  /** The error has a cause with which another login can't help. */
  needsNoLogin?: boolean
  configOptions?: ConfigOption[]
  copy?: DiagnosisCopy
}

export interface LoginProgress {
  vendor: string
  /** The id that the page sent at the start; a page ignores the events of others. */
  loginId: string | null
  phase: 'started' | 'url' | 'waiting_code' | 'done' | 'cancelled' | 'failed'
  url?: string
  ok?: boolean
  code?: DiagnosisCode
  error?: string | null
}

export interface FigmaLoginProgress {
  loginId: string | null
  phase: 'url' | 'done' | 'failed'
  url?: string
}
/** "idle": no agent is ready. */
export interface FigmaState {
  /** `sample`: the app runs on a sample, where a login could only fail. */
  status: 'connected' | 'needs-auth' | 'pending' | 'unsupported' | 'idle' | 'sample'
  vendorLabel: string | null
}

/** One tool of the shop, as the settings list it. */
export interface McpToolInfo {
  name: string
  title: string
  description: string
  category: string
}
