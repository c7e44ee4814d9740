import { singleFlight } from '../base/single-flight.js'
import type { HubStatus, VexlyConversation } from '../shared/hub.js'
import { listOf, nonEmptyOr, parseJson } from '../shared/read-value.js'
import type { TalvernMember, TalvernTokenStore } from './talvern-token-store.js'

export interface TalvernOptions {
  baseUrl: string
  fetch?: typeof globalThis.fetch
  tokenStore: TalvernTokenStore
  /** Returns the task's web login as a `cookie` header. */
  getCookie: () => Promise<string>
  /** The task's shop. */
  getTenantId?: () => string | null | undefined
  deviceName?: string
  onStatus?: (status: HubStatus) => void
}

/** A message that is copied to or from Vexly, the phone chat. */
export interface VexlyMessage {
  role: 'user' | 'assistant'
  text: string
}

type Fields = Record<string, unknown>
interface Call {
  body?: object
  token?: string
  headers?: Record<string, string>
}
interface LoginReply {
  token?: string
  member?: TalvernMember | null
}
/** `code`: an HTTP status, "unreachable", or "offline" when the user has to connect first. */
type TalvernError = Error & { code?: number | 'unreachable' | 'offline'; body?: Fields }

const REQUEST_MS = 10_000

const failure = (message: string, code?: TalvernError['code'], body?: Fields): TalvernError =>
  Object.assign(new Error(message), { code, body })
const notConnected = () => failure('먼저 연결해 주세요')
const offline = () => failure('아직 서버에 연결하지 않았어요', 'offline')
const shopHeader = (tenantId: string | null | undefined) =>
  tenantId ? { headers: { 'x-wrenfield-shop': String(tenantId) } } : {}

/**
 * A task's client for the hub: the device's login, the shop it works for, skills, knowledge and Vexly conversations.
 */
export function createTalvern({
  baseUrl,
  fetch = globalThis.fetch,
  tokenStore,
  getCookie,
  getTenantId = () => null,
  deviceName = '',
  onStatus = () => {},
}: TalvernOptions) {
  const origin = baseUrl.replace(/\/+$/, '')
  let status: HubStatus = { state: 'off', shopMatched: false, role: null }
  let disposed = false
  /** The login that was used last. Another task may have stored another member's. */
  let login: { token: string; member: TalvernMember | null } | null = null
  let lastShop: string | null = null
  /** Incremented by a sign-out: requests from before store and report nothing, and are not retried. */
  let generation = 0

  function push(change: Partial<HubStatus>): HubStatus {
    status = { ...status, ...change }
    onStatus({ ...status })
    return { ...status }
  }
  const roleOf = () => login?.member?.role ?? null

  async function send<Reply>(
    method: 'GET' | 'POST',
    path: string,
    { body, token, headers }: Call = {},
  ): Promise<Reply> {
    let response: Response
    let text: string
    try {
      response = await fetch(origin + path, {
        method,
        headers: {
          ...headers,
          ...(token && { authorization: `Bearer ${token}` }),
          ...(body && { 'content-type': 'application/json' }),
        },
        body: body && JSON.stringify(body),
        signal: AbortSignal.timeout(REQUEST_MS),
      })
      // An interrupted response must not be taken for an empty one.
      text = await response.text()
    } catch (error) {
      const isLate = (error as Error).name === 'TimeoutError'
      throw failure(isLate ? '서버가 10초 안에 답하지 않아요' : '서버에 닿지 않아요', 'unreachable')
    }
    const reply = parseJson(text) as Fields | null | undefined
    if (response.status === 401) throw failure('다시 연결해 주세요', 401, reply ?? {})
    if (!response.ok) {
      throw failure(nonEmptyOr(reply?.message, `서버가 ${response.status}로 답했어요`), response.status, reply ?? {})
    }
    return (reply ?? {}) as Reply
  }

  /** The stored token, with the member that belongs to it. */
  function readLogin() {
    const stored = tokenStore.read()
    if (stored?.token !== login?.token) lastShop = null
    login = stored && { token: stored.token, member: stored.member ?? null }
    return login
  }

  /** Removes a refused token, unless a newer login has replaced it meanwhile. */
  function drop(token: string) {
    if (tokenStore.read()?.token !== token) return
    tokenStore.clear()
    login = null
    lastShop = null
  }

  function keepLogin({ token, member = null }: LoginReply) {
    login = { token: token!, member }
    lastShop = null
    tokenStore.write(login)
    return login
  }

  /** Reports the task's shop to the hub. The maker's staff need none: they work for all shops. */
  async function matchShop({ token, member }: NonNullable<typeof login>) {
    if (!member) throw notConnected()
    if (member.role && member.role !== 'customer') return void push({ shopMatched: true, role: member.role })
    const tenantId = getTenantId()
    const shops = listOf(member.shops)
    if (!tenantId || !shops.some((shop) => shop.tenantId === tenantId)) {
      lastShop = null
      return void push({ shopMatched: false, role: 'customer' })
    }
    if (status.shopMatched && lastShop === tenantId) return
    const started = generation
    await send('POST', '/app/v1/shop', { body: { tenantId }, token })
    if (started !== generation) return
    lastShop = tenantId
    push({ shopMatched: true, role: 'customer' })
  }

  function askForPassword() {
    login = null
    return push({ state: 'password_needed', shopMatched: false, role: null })
  }

  /** Leaves the state "connecting", from which nothing would ever retry. */
  function giveUp(error: unknown): never {
    if (status.state === 'connecting') push({ state: 'unreachable' })
    throw error
  }

  async function run(retried: boolean): Promise<HubStatus> {
    if (disposed) return { ...status }
    const started = generation
    let own = readLogin()
    push({ state: 'connecting', shopMatched: false, role: roleOf() })
    try {
      if (!own?.member) {
        const body = { cookie: await getCookie(), deviceName }
        const reply = await send<LoginReply>('POST', '/app/v1/login/desktop', { body }).catch((error: TalvernError) => {
          if (error.code === 409 || error.body?.error === 'password_needed') return {} as LoginReply
          if (error.code !== 401 || started !== generation) throw error
          push({ state: 'off', shopMatched: false, role: null })
          throw failure(nonEmptyOr(error.body?.message, '다시 로그인해 주세요'))
        })
        if (started !== generation) return { ...status }
        if (!reply.token) return askForPassword()
        own = keepLogin(reply)
      }
      await matchShop(own)
    } catch (error) {
      if (started !== generation) return { ...status }
      const { code } = error as TalvernError
      if (code === 'unreachable') return push({ state: 'unreachable' })
      if (code !== 401 || retried || !own) return giveUp(error)
      drop(own.token)
      return run(true)
    }
    return disposed || started !== generation ? { ...status } : push({ state: 'ready', role: roleOf() })
  }

  /** The hub notifies the member of a new device after each login, so callers share one run. */
  let sharedRun = singleFlight(run)
  const connect = () => sharedRun(false)

  /** Sends a request without ever asking the user to log in. A refused token is renewed once. */
  async function inBackground<Reply>(
    method: 'GET' | 'POST',
    path: string,
    call: Call = {},
    retried = false,
  ): Promise<Reply> {
    const started = generation
    const token = tokenStore.read()?.token
    if (!token) throw offline()
    try {
      return await send<Reply>(method, path, { ...call, token })
    } catch (error) {
      const { code } = error as TalvernError
      if (code !== 401 && code !== 'unreachable') throw error
      if (code === 'unreachable' || retried || disposed || started !== generation) throw offline()
      drop(token)
      await connect().catch(() => {})
      // The stored token may belong to the next member by now.
      if (started !== generation) throw offline()
      return inBackground(method, path, call, true)
    }
  }

  return {
    connect,

    /** Logs in with a password, which a new device needs once. */
    async login(email: string, password: string): Promise<HubStatus> {
      const started = generation
      push({ state: 'connecting', shopMatched: false, role: roleOf() })
      const body = { email, password, deviceName, platform: 'desktop' }
      const reply = await send<LoginReply>('POST', '/app/v1/login', { body }).catch((error: TalvernError) => {
        if (started === generation) push({ state: error.code === 'unreachable' ? 'unreachable' : 'password_needed' })
        if (error.code !== 401) throw error
        throw failure(nonEmptyOr(error.body?.message, '이메일 또는 비밀번호가 올바르지 않아요'))
      })
      if (started !== generation) return { ...status }
      if (!reply.token) {
        askForPassword()
        throw failure('서버가 로그인을 마치지 못했어요. 다시 시도해 주세요')
      }
      await matchShop(keepLogin(reply)).catch(giveUp)
      return started === generation ? push({ state: 'ready', role: roleOf() }) : { ...status }
    },

    /** Called after a change of the task's shop. */
    async syncShop(): Promise<HubStatus> {
      const own = readLogin()
      if (!own) throw notConnected()
      try {
        await matchShop(own)
      } catch (error) {
        if ((error as TalvernError).code !== 401) throw error
        drop(own.token)
        await connect()
      }
      return { ...status }
    },

    listSkills: (tenantId = '') =>
      inBackground<Fields>('GET', `/app/v1/skills${tenantId && `?tenantId=${encodeURIComponent(tenantId)}`}`),
    reviewSkills: (body: object) => inBackground<Fields>('POST', '/app/v1/skills/review', { body }),
    knowledgeContext: (body: { query: string; tenantId?: string }) =>
      inBackground<{ text?: unknown }>('POST', '/app/v1/knowledge/context', { body }),

    async vexlyConversations(tenantId?: string | null) {
      const path = '/app/v1/conversations?scope=mine'
      const reply = await inBackground<{ conversations?: VexlyConversation[] }>('GET', path, shopHeader(tenantId))
      return reply.conversations ?? []
    },
    async vexlyMessages(id: string, tenantId?: string | null) {
      const path = `/app/v1/conversations/${encodeURIComponent(id)}/messages`
      const reply = await inBackground<{ messages?: VexlyMessage[] }>('GET', path, shopHeader(tenantId))
      return reply.messages ?? []
    },
    async sendToVexly(conversation: { title: string; messages: VexlyMessage[]; tenantId?: string | null }) {
      const { title, messages, tenantId } = conversation
      const call = { body: { title, messages }, ...shopHeader(tenantId) }
      const { id = null } = await inBackground<{ id?: string }>('POST', '/app/v1/conversations/import', call)
      return { id }
    },

    /** Called when the member has logged out of the web app. */
    async forgetIdentity(): Promise<HubStatus> {
      generation += 1
      sharedRun = singleFlight(run)
      tokenStore.clear()
      login = null
      lastShop = null
      return push({ state: 'off', shopMatched: false, role: null })
    },

    /** Keeps the stored login for the other tasks. */
    dispose() {
      disposed = true
    },
  }
}
