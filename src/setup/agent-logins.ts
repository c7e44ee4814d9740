import type { Accounts } from '../accounts/accounts.js'
import { allowCodexAuthLink, unlinkCodexAuth } from '../accounts/codex/codex-auth-link.js'
import { pauseCodexProfile } from '../accounts/codex/codex-quiesce.js'
import { findVendorBinary } from '../sessions/executables/vendor-binary.js'
import { messageOf } from '../shared/message-of.js'
import { type Result, refuse } from '../shared/result.js'
import { isVendorId } from '../shared/sessions.js'
import { checkLoginStatus, type VendorTool } from './login-status.js'
import { type LoginEvent, type LoginHandle, logout, startLogin } from './vendor-login.js'

type LoginVendor = 'claude' | 'codex'
/** A Codex profile with exclusive access for a login or logout. `release` makes it available to sessions again. */
type LockedProfile = Result<{ release(outcome: 'logged_in' | 'logged_out' | 'unchanged'): void }>

export const UNKNOWN_VENDOR = '알 수 없는 벤더'
const NO_BINARY = '실행 파일을 찾을 수 없어요'
const CANCELLED = { ...refuse('로그인을 취소했어요.'), cancelled: true }

/** Runs the vendors' logins, one at a time in the whole app, and their logouts, and notifies the tasks. */
export function createAgentLogins(accounts: Accounts, { findBinary = findVendorBinary, pollMs = 2_000 } = {}) {
  const { auth, codex } = accounts
  /** Set from the request until the login's process has exited. */
  let activeLogin: { cancelled: boolean; handle?: LoginHandle } | null = null

  const storeError = (vendor: string) => (vendor === 'codex' ? codex.error() : null)

  async function findTool(vendor: LoginVendor): Promise<VendorTool | null> {
    const binary = await findBinary(vendor, { checkEnv: accounts.vendorEnv(vendor) })
    // Read again: the active account may have changed meanwhile.
    return binary.ok ? { binary, env: accounts.vendorEnv(vendor) } : null
  }

  /** Closes the sessions on the active profile and detaches the personal login, so that the tool can't reach it. */
  async function lockCodexProfile(): Promise<LockedProfile> {
    const [appHome, id] = [codex.home(), codex.activeId() ?? '']
    const free = () => {
      auth.codexAuthBusy = null
      accounts.credentialsChanged('codex')
    }
    auth.codexAuthBusy = appHome
    const paused = await pauseCodexProfile(accounts.tasks(), id)
    if (!paused.ok) {
      if (paused.turnRunning) auth.codexAuthBusy = null
      else free()
      return refuse(paused.error)
    }
    try {
      const { wasAllowed } = unlinkCodexAuth({ appHome })
      return {
        ok: true,
        release(outcome) {
          if (outcome === 'logged_in' || (outcome === 'unchanged' && wasAllowed)) allowLink(appHome)
          if (outcome !== 'unchanged') accounts.usage.invalidateCodexUsage(id)
          else codex.linkCodexAuth()
          free()
        },
      }
    } catch (error) {
      free()
      return refuse(`기존 인증을 보호하지 못했어요: ${messageOf(error)}`)
    }
  }

  /** Claims the single slot before its first await, and releases it on every path. */
  async function begin(vendor: LoginVendor, method: string, onEvent: (event: LoginEvent) => void) {
    const own: NonNullable<typeof activeLogin> = { cancelled: false }
    let profile: LockedProfile | null = null
    function finish(isLoggedIn: boolean) {
      activeLogin = null
      auth.isLoginRunning = false
      if (profile?.ok) profile.release(isLoggedIn ? 'logged_in' : 'unchanged')
      else if (isLoggedIn) accounts.credentialsChanged(vendor)
    }
    activeLogin = own
    auth.isLoginRunning = true
    try {
      const tool = await findTool(vendor)
      if (!tool) return { ...refuse(NO_BINARY), code: 'binary_missing' }
      if (own.cancelled) return CANCELLED
      if (vendor === 'codex') {
        if (accounts.isCodexUsageInFlight(codex.home())) return refuse('사용량 조회가 끝난 뒤 다시 로그인해 주세요.')
        profile = await lockCodexProfile()
        if (!profile.ok) return profile
      }
      const checkStatus = async () => (await checkLoginStatus(vendor, tool)).loggedIn
      const wasLoggedIn = await checkStatus()
      if (own.cancelled) return CANCELLED
      own.handle = startLogin(vendor, method, { ...tool, checkStatus, wasLoggedIn, onEvent, pollMs })
      void own.handle.promise.then(({ ok }) => finish(ok))
      return { ok: true as const }
    } catch (error) {
      return { ...refuse(messageOf(error)), code: 'unknown' }
    } finally {
      if (!own.handle) finish(false)
    }
  }

  async function logoutCodex(tool: VendorTool): Promise<Result> {
    if (activeLogin || auth.codexAuthBusy || accounts.isCodexUsageInFlight(codex.home())) {
      return refuse('이 계정을 사용하는 작업이나 사용량 조회가 끝난 뒤 로그아웃해 주세요.')
    }
    const profile = await lockCodexProfile()
    if (!profile.ok) return profile
    const result = await logout('codex', tool)
    profile.release(result.ok ? 'logged_out' : 'unchanged')
    return result
  }

  return {
    /** Returns when the login has started; its outcome is emitted as an event. */
    async login(vendor: unknown, method: unknown, onEvent: (event: LoginEvent) => void): Promise<Result> {
      if (!isVendorId(vendor)) return refuse(UNKNOWN_VENDOR)
      const error = storeError(vendor)
      if (error) return refuse(error)
      if (vendor === 'quorlix') return refuse('Quorlix Tavoni는 로그인이 필요하지 않아요.')
      if (vendor === 'opencode')
        return refuse('OpenCode는 API 키 등록이나 터미널 로그인(opencode auth login)을 사용해요.')
      if (activeLogin || auth.codexAuthBusy) return refuse('진행 중인 로그인을 먼저 완료하거나 취소해 주세요.')
      return begin(vendor, String(method || (vendor === 'claude' ? 'claudeai' : 'default')), onEvent)
    },

    submitCode: (code: unknown) => typeof code === 'string' && (activeLogin?.handle?.submitCode(code) ?? false),

    /** Cancels the running login, whichever page started it. */
    cancel() {
      if (!activeLogin) return
      activeLogin.cancelled = true
      activeLogin.handle?.cancel()
    },

    async logout(vendor: unknown): Promise<Result> {
      if (!isVendorId(vendor)) return refuse(UNKNOWN_VENDOR)
      const error = storeError(vendor)
      if (error) return refuse(error)
      if (vendor === 'quorlix') return refuse('Quorlix Tavoni는 설정에서 동의를 철회해 주세요.')
      try {
        if (vendor === 'opencode') {
          // The user's own terminal login is never changed.
          accounts.opencode.clearKeys()
        } else {
          const tool = await findTool(vendor)
          if (!tool) return refuse(NO_BINARY)
          if (vendor === 'codex') return await logoutCodex(tool)
          const result = await logout(vendor, tool)
          if (!result.ok) return result
        }
        accounts.credentialsChanged(vendor)
        return { ok: true }
      } catch (failure) {
        return refuse(messageOf(failure))
      }
    },
  }
}

function allowLink(appHome: string) {
  try {
    allowCodexAuthLink({ appHome })
  } catch (error) {
    console.warn('[codex] 자동 링크 재허용 실패:', messageOf(error))
  }
}

export type AgentLogins = ReturnType<typeof createAgentLogins>
