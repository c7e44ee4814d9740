import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '../shared/message-of.js'
import { CAFE24_LOGIN_URL } from '../shared/product-constants.js'
import { fieldsOf } from '../shared/read-value.js'
import { browserError, errorCode } from './runtime/browser-error.js'
import type { BrowserHost } from './runtime/host.js'
import type { BrowserSnapshotItem } from './runtime/tab-driver.js'
import { isAdminPage, isOnSiteOf } from './shop-pages.js'

const POLL_MS = 2_000
const DIALOG_POLL_MS = 50
const ID_FIELD = ['textbox', '아이디'] as const
const PASSWORD_FIELD = ['textbox', '비밀번호'] as const
const LOGIN_BUTTON = ['button', '로그인'] as const
const NEEDS_USER =
  '카페24가 추가 확인(보안 인증·비밀번호 변경 등)을 요청하거나 로그인에 실패했어요. 업무 브라우저 화면에서 직접 마무리해 주세요.'

export interface Cafe24Credentials {
  cafe24Id: string
  cafe24Pw: string
  mallName?: unknown
  memberId?: unknown
  tenantId?: unknown
}

export type Cafe24LoginResult = {
  status: 'succeeded' | 'blocked' | 'failed' | 'canceled'
  message: string
  code?: string
  tabId?: string
  url?: string
}

interface LoginCall {
  signal?: AbortSignal
  /** The agent works for the conversation's shop only. The user may log in to the one on screen. */
  forAgent?: boolean
}

export type FetchCafe24Credentials = (call: LoginCall) => Promise<Cafe24Credentials>
export type Cafe24Login = (call?: LoginCall) => Promise<Cafe24LoginResult>

interface Page {
  url: string
  text: string
  items: BrowserSnapshotItem[]
}

function refusalOf({ ok, status }: Response, { error, message }: Record<string, unknown>) {
  if (error === 'cafe24_not_configured')
    return '렌필드 설정에 카페24 아이디·비밀번호가 없어요. 설정 화면에서 넣어 주세요.'
  if (ok) return '렌필드 서버 응답이 올바르지 않아요.'
  if (status === 401) return '렌필드에 먼저 로그인해 주세요.'
  if (status === 403 && error !== 'tenant_required') {
    return '설정 보기 권한이 없어 카페24 계정을 받을 수 없어요. 관리자에게 권한을 요청해 주세요.'
  }
  if (status === 404) return '렌필드 서버가 아직 카페24 자동 로그인을 지원하지 않아요.'
  return String(message || `카페24 계정을 불러오지 못했어요(HTTP ${status}).`)
}

/** Reads the shop server's response; throws an error with a code unless it contains the account. */
export async function readCafe24Credentials(response: Response): Promise<Cafe24Credentials> {
  const body = fieldsOf(await response.json().catch(() => null))
  const { cafe24Id, cafe24Pw } = body
  if (response.ok && cafe24Id && cafe24Pw) return { ...body, cafe24Id: String(cafe24Id), cafe24Pw: String(cafe24Pw) }
  throw browserError(String(body.error || `http_${response.status}`), refusalOf(response, body))
}

const isAdmin = ({ url }: Page) => isAdminPage(url)
const needsUser = ({ text }: Page) => /비밀번호를 변경|보안 인증|인증번호/.test(text)

const missing = (name: string) =>
  browserError('login_form_changed', `카페24 로그인 화면에서 ${name} 칸을 찾지 못했어요.`)

/**
 * Signs the work browser in to the Cafe24 admin with the account in the shop's settings. The password goes into the
 * login page's field and nowhere else: the calls are the user's, which no ledger records, and their results are dropped.
 */
export function createCafe24Login({
  host,
  fetchCredentials,
  loginUrl = CAFE24_LOGIN_URL,
  polls = 12,
  wait = (milliseconds, signal) => sleep(milliseconds, undefined, { signal }),
}: {
  host: Pick<BrowserHost, 'execute' | 'list' | 'getTab' | 'drain'>
  fetchCredentials: FetchCafe24Credentials
  loginUrl?: string
  polls?: number
  wait?(milliseconds: number, signal?: AbortSignal): Promise<unknown>
}): Cafe24Login {
  /** Reused, so that logins don't accumulate tabs. */
  let tabId = ''
  let running = false
  /** The field that contains the password, until the login has succeeded. */
  let filledRef: string | null = null

  const loginTab = () => host.list().find((tab) => tab.tabId === tabId)
  const find = ({ items }: Page, [role, name]: readonly [string, string]) =>
    items.find((item) => item.role === role && item.name === name && (!item.frame || isOnSiteOf(loginUrl, item.frame)))

  function refOf(page: Page, control: readonly [string, string]) {
    const ref = find(page, control)?.ref
    if (!ref) throw missing(control[1])
    return ref
  }

  /** A script of the agent could read a password that is left on the page. So this also follows a stop. */
  async function clearPassword() {
    // After an interrupted command the host refuses others until that one has settled.
    if (filledRef) await host.drain()
    if (!filledRef) return
    // The page's own error dialog is for the user to read, and blocks every action until then.
    if (loginTab()?.dialog) return void setTimeout(() => running || clearPassword(), DIALOG_POLL_MS).unref()
    const args = { tabId, commandId: randomUUID(), action: 'fill', ref: filledRef, text: '' }
    filledRef = null
    // Fails when the field was removed with its page.
    await host.execute('browser_act', args, { user: true })
  }

  async function logIn({ cafe24Id, cafe24Pw, mallName }: Cafe24Credentials, signal?: AbortSignal) {
    async function call(tool: string, args: object) {
      signal?.throwIfAborted()
      const { status, code, message, data = {} } = await host.execute(tool, args, { user: true, signal })
      if (status !== 'succeeded') throw browserError(code ?? 'browser_failed', message ?? `${tool} 실패`)
      return data
    }
    const act = (action: string, args: object) =>
      call('browser_act', { tabId, commandId: randomUUID(), action, ...args })

    async function read(): Promise<Page> {
      const { url, text, items } = await call('browser_snapshot', { tabId })
      return { url: String(url), text: String(text), items: Array.isArray(items) ? items : [] }
    }

    async function fill(ref: string, name: string, text: string) {
      if (!isOnSiteOf(loginUrl, loginTab()?.url ?? '')) throw missing(name)
      await act('fill', { ref, text })
    }

    /** Enter first: a password manager's pop-up may cover the button. True when a click must not follow. */
    async function submit(password: string, button: string) {
      try {
        return (await act('press', { ref: password, key: 'Enter' })).documentChanged === true
      } catch (error) {
        if (errorCode(error) === 'execution_canceled') throw error
        if (errorCode(error) !== 'document_changed') await act('click', { ref: button })
        return true
      }
    }

    // A person may have gone on working where the last login ended.
    if (loginTab() && !host.getTab(tabId)?.driver?.hasTyped()) await act('navigate', { url: loginUrl })
    else tabId = String((await call('browser_open', { url: loginUrl, commandId: randomUUID() })).tabId)
    let page = await read()
    const mall = String(mallName || '쇼핑몰')
    const place = () => ({ tabId, url: page.url.split('?')[0] })
    const succeeded = (message: string): Cafe24LoginResult => ({ status: 'succeeded', message, ...place() })
    if (isAdmin(page)) return succeeded(`이미 ${mall} 카페24 관리자에 로그인돼 있어요.`)

    const [id, password, button] = [refOf(page, ID_FIELD), refOf(page, PASSWORD_FIELD), refOf(page, LOGIN_BUTTON)]
    await fill(id, ID_FIELD[1], cafe24Id)
    filledRef = password
    await fill(password, PASSWORD_FIELD[1], cafe24Pw)
    const submitted = await submit(password, button)

    for (let poll = 0; poll < polls; poll++) {
      await wait(POLL_MS, signal)
      page = await read().catch((error) => {
        if (errorCode(error) === 'execution_canceled') throw error
        return page
      })
      if (isAdmin(page) || needsUser(page)) break
      if (poll === 0 && !submitted && find(page, ID_FIELD)) await act('click', { ref: refOf(page, LOGIN_BUTTON) })
    }
    if (isAdmin(page)) filledRef = null
    if (isAdmin(page) && !needsUser(page)) return succeeded(`${mall} 카페24 관리자에 로그인했어요.`)
    return { status: 'blocked', message: NEEDS_USER, code: 'needs_user', ...place() } satisfies Cafe24LoginResult
  }

  return async ({ signal, forAgent } = {}) => {
    if (running) return { status: 'failed', message: '카페24 로그인을 이미 하고 있어요.', code: 'busy' }
    running = true
    let fallback = { message: '카페24 계정을 불러오지 못했어요.', code: 'credentials_failed' }
    try {
      const credentials = await fetchCredentials({ signal, forAgent })
      fallback = { message: '카페24 로그인 중 오류가 났어요.', code: 'login_failed' }
      return await logIn(credentials, signal)
    } catch (error) {
      if (signal?.aborted || errorCode(error) === 'execution_canceled') {
        return { status: 'canceled', message: '카페24 로그인을 멈췄어요.', code: 'execution_canceled' }
      }
      return {
        status: 'failed',
        message: messageOf(error) || fallback.message,
        code: errorCode(error) ?? fallback.code,
      }
    } finally {
      // After her own click the user may have to finish the login on this page.
      if (forAgent) await clearPassword()
      else filledRef = null
      running = false
    }
  }
}
