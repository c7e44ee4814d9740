import {
  type IdentityAnswer,
  readIdentityResponse,
  sessionIdentityKey,
  shouldRestartForIdentity,
} from '../../product/login/member-identity.js'
import { ACCOUNT_PATH } from '../../product/login/request-with-login.js'
import { isWrenfieldSessionCookie } from '../../product/login/wrenfield-login-cookies.js'
import { messageOf } from '../../shared/message-of.js'
import type { ShellCookie, ShellCookies, ShellEvent } from '../../shell/shell.js'

/** A renewed login arrives as a removal and a new cookie. */
const SETTLE_MS = 500
const FIRST_RETRY_MS = 1_000
const LONGEST_RETRY_MS = 60_000

/**
 * The previous and the current identity key (member and shop). Undefined before the first answer, null when signed out.
 */
export interface IdentityStep {
  previous: string | null | undefined
  key: string | null
  /** Nobody has signed out: the server refuses a login that the task still holds, or its cookie has expired. */
  hasEnded: boolean
}

export const memberOf = (key: string | null | undefined) => key?.split(':', 1)[0]

/** Detects that another member signs in to the task's web app, or opens another shop. */
export function createIdentityWatch({
  wrenfieldUrl,
  cookies,
  request,
  onCookie,
  onAnswer,
  onIdentityChange,
  settleMs = SETTLE_MS,
}: {
  wrenfieldUrl: string
  cookies: Pick<ShellCookies, 'get' | 'on' | 'removeListener'>
  request(path: string): Promise<Response>
  /** The login may have changed. */
  onCookie(): void
  /** Called with every answer of the server; null: no member is signed in. */
  onAnswer(answer: IdentityAnswer | null, step: IdentityStep): void
  /** Called when the member or the shop has changed. */
  onIdentityChange(): void
  settleMs?: number
}) {
  /** Undefined until the first answer. */
  let key: string | null | undefined
  let timer: NodeJS.Timeout | undefined
  /** Since the last answer. Another member may have signed in after that. */
  let hasSignedOut = false
  /** The login has changed since the server last confirmed the member. */
  let isOutdated = false
  /** The browser has removed the login, as its time is over. */
  let hasExpired = false
  /** The login for which the server gave its last answer. */
  let checkedLogin: string | undefined
  let retryTimer: NodeJS.Timeout | undefined
  let retryMs = FIRST_RETRY_MS
  let isChecking = false
  let checkAgain = false
  let disposed = false
  const waiting = new Set<() => void>()

  /** Undefined when the cookies can't be read, as on a closed page. */
  async function readLogin() {
    const all = await cookies.get({ url: wrenfieldUrl }).catch(() => null)
    const login = all?.filter((cookie) => isWrenfieldSessionCookie(cookie, wrenfieldUrl))
    return login
      ?.map(({ name, value }) => `${name}=${value}`)
      .sort()
      .join('; ')
  }

  /** Returns undefined without an answer of the server, null when no member is signed in. */
  async function fetchAccountsMeJson(): Promise<IdentityAnswer | null | undefined> {
    const login = await readLogin()
    try {
      const response = await request(ACCOUNT_PATH)
      const answer = await readIdentityResponse(response)
      if (answer === undefined) console.warn('[cookie] 계정 정보 조회 실패: HTTP', response.status)
      // She may have signed out during the request. The change of the login is checked by itself.
      if (answer === undefined || (!answer && login !== (await readLogin())) || disposed) return undefined
      checkedLogin = login
      return answer
    } catch (error) {
      if (!disposed) console.warn('[cookie] 계정 정보 조회 실패:', messageOf(error))
      return undefined
    }
  }

  /** Stores an answer, and returns whether the member or the shop has changed. */
  function applyAnswer(answer: IdentityAnswer | null) {
    const hasEnded = answer === null && (checkedLogin !== '' || hasExpired)
    const step = { previous: key, key: sessionIdentityKey(answer), hasEnded }
    const isOther = shouldRestartForIdentity(step.previous, step.key)
    // The cookie's change event may arrive after the server's answer.
    if (isOther) onCookie()
    key = step.key
    onAnswer(answer, step)
    return isOther
  }

  function resolveWaiting() {
    for (const resolve of waiting) resolve()
    waiting.clear()
  }

  async function checkIdentityChange() {
    if (isChecking) {
      checkAgain = true
      return
    }
    isChecking = true
    clearTimeout(retryTimer)
    do {
      checkAgain = false
      const answer = await fetchAccountsMeJson()
      if (answer === undefined) {
        console.warn('[cookie] 신원을 확인하지 못해 재시작 여부를 판단하지 않아요(기준선 유지).')
        continue
      }
      const isRenewal = isOutdated && key !== undefined
      // The login may have changed again during the request.
      if (!timer && !checkAgain) isOutdated = hasSignedOut = false
      if (applyAnswer(answer)) onIdentityChange()
      else if (isRenewal) console.info('[cookie] 세션 쿠키 값만 바뀌었어요(같은 계정) — 재시작하지 않아요.')
    } while (checkAgain)
    isChecking = false
    if (timer) return
    resolveWaiting()
    if (!isOutdated || disposed) return
    retryTimer = setTimeout(checkIdentityChange, retryMs).unref()
    retryMs = Math.min(retryMs * 2, LONGEST_RETRY_MS)
  }

  function loginChanged(isRemoved: boolean) {
    onCookie()
    hasSignedOut ||= isRemoved
    isOutdated = true
    retryMs = FIRST_RETRY_MS
    clearTimeout(retryTimer)
    clearTimeout(timer)
    timer = setTimeout(() => {
      timer = undefined
      void checkIdentityChange()
    }, settleMs)
  }

  /** Reads the login, and has a change of it checked that the platform reports only later. */
  async function currentLogin() {
    const login = await readLogin()
    const isKnown = login === undefined || checkedLogin === undefined || login === checkedLogin
    if (!isKnown && !isOutdated && !disposed) loginChanged(login === '')
    return login
  }

  const onChanged = (_event: ShellEvent, cookie: ShellCookie, cause: string, removed: boolean) => {
    // The server sets the same cookie with every answer.
    if (cause === 'inserted-no-change-overwrite') return
    if (!isWrenfieldSessionCookie(cookie, wrenfieldUrl)) return
    hasExpired = cause === 'expired'
    loginChanged(removed && cause !== 'overwrite')
  }
  cookies.on('changed', onChanged)

  return {
    /**
     * Stores the member and shop for which a session starts: later logins are compared with them. Returns whether they
     * have changed since the last answer. Never fails.
     */
    async refreshIdentityBaseline(): Promise<boolean> {
      const before = key
      const answer = await fetchAccountsMeJson()
      return answer !== undefined && key === before && applyAnswer(answer)
    },
    /** Asks the server at once: the change event of a cookie that it has just set may be still to come. */
    check() {
      if (!timer) void checkIdentityChange()
    },
    /** The last answer may belong to another member or shop. */
    isOutdated: () => isOutdated,
    hasSignedOut: () => hasSignedOut,
    hasAnswer: () => key !== undefined,
    currentLogin,
    /** Resolves when every change of the login has been checked. */
    async settled() {
      await currentLogin()
      if (timer || isChecking) await new Promise<void>((resolve) => waiting.add(resolve))
    },
    dispose() {
      disposed = true
      clearTimeout(retryTimer)
      clearTimeout(timer)
      timer = undefined
      cookies.removeListener('changed', onChanged)
      resolveWaiting()
    },
  }
}

export type IdentityWatch = ReturnType<typeof createIdentityWatch>
