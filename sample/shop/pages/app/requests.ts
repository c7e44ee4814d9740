import type { Account } from '../../data/records.js'

export class RequestError extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly fields: Record<string, string> = {},
  ) {
    super(message)
  }
}

let shopId: string | null = null

async function request<Answer>(path: string, options: RequestInit): Promise<Answer> {
  // The server refuses to mix shops when another window has switched since this page was opened.
  const headers = { ...options.headers, ...(shopId === null ? {} : { 'x-shop': shopId }) }
  const response = await fetch(path, { ...options, headers }).catch((error: unknown) => {
    if (options.signal?.aborted) throw error
    throw new RequestError('offline', '서버에 연결하지 못했어요. 인터넷 연결을 확인해 주세요.')
  })
  const answer = await response.json().catch(() => ({ error: 'unreadable', message: '서버의 답을 읽지 못했어요.' }))
  if (response.ok) return answer as Answer
  // What failed to be sent stays on the page; only reading starts over.
  if (options.method === 'GET' && response.status === 409) location.reload()
  if (options.method === 'GET' && response.status === 401) {
    location.assign(`/login?next=${encodeURIComponent(location.pathname)}`)
  }
  throw new RequestError(answer.error, answer.message, answer.fields)
}

export const read = <Answer>(path: string, signal?: AbortSignal) => request<Answer>(path, { method: 'GET', signal })

export const write = <Answer>(path: string, body: object = {}) =>
  request<Answer>(path, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  })

/** Who is signed in. From here on, every request belongs to the shop that is open now. */
export async function readAccount() {
  const account = await read<Account>('/api/session/accounts/me')
  shopId = account.tenant.tenantId
  return account
}
