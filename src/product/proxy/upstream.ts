import http from 'node:http'
import https from 'node:https'
import { openRequest } from '../../base/system-network.js'
import { fieldsOf, isRecord, parseJson } from '../../shared/read-value.js'

export interface RpcError {
  code: number
  message: string
}
export type RpcReply = { result: unknown } | { error: RpcError }

export interface UpstreamCall {
  method: string
  params?: unknown
  id?: unknown
  token: string
  signal?: AbortSignal
  /** The call may have changed data even when its response is lost. */
  isWriting?: boolean
}

/** Servers close idle connections after five seconds; a request at that moment would fail. */
const IDLE_MS = 4_000
/** With these errors the request never reached the server, so that a retry is safe. */
const NEVER_SENT = new Set(['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'EHOSTUNREACH', 'ENETUNREACH', 'ENETDOWN'])

const CHECK_FIRST = '요청이 처리됐을 수 있으니 결과를 먼저 확인하세요.'

function describeFailure(cause: NodeJS.ErrnoException, { signal, isWriting }: UpstreamCall) {
  if (signal?.aborted) return '렌필드 서버가 제때 답하지 않았어요. 잠시 뒤 다시 시도해 주세요.'
  if (NEVER_SENT.has(cause.code ?? '')) return '렌필드 서버에 연결하지 못했어요. 잠시 뒤 다시 시도해 주세요.'
  const next = isWriting ? CHECK_FIRST : '잠시 뒤 다시 시도해 주세요.'
  return `렌필드 서버와 연결이 끊겼어요. ${next}`
}

/** Ordinary HTTP errors have other bodies: a text, or the fields of a refused login. */
const isRpcError = (value: unknown): value is RpcError =>
  isRecord(value) && typeof value.code === 'number' && typeof value.message === 'string'

function describeStatus(status: number, isWriting = false) {
  if (status === 401) return '렌필드 로그인이 끝났어요. 렌필드에서 다시 로그인해 주세요.'
  if (status === 403) return '렌필드에서 이 작업을 할 권한이 없어요.'
  const next = isWriting ? CHECK_FIRST : '잠시 뒤 다시 시도해 주세요.'
  return status >= 500
    ? `렌필드 서버에 문제가 있어요. ${next}`
    : `렌필드 서버의 답을 읽지 못했어요 (HTTP ${status}). ${next}`
}

/** Returns a function that calls the shop's MCP server, which is stateless: there is no session to open. */
export function createUpstream(url: string, onTokenRefused = () => {}) {
  const target = new URL(url)
  const { Agent } = target.protocol === 'https:' ? https : http
  const agent = new Agent({ keepAlive: true, timeout: IDLE_MS })

  const post = (body: string, request: UpstreamCall) =>
    new Promise<{ status: number; text: string }>((resolve, reject) => {
      const { token, signal } = request
      const fail = (cause: Error) => reject(new Error(describeFailure(cause, request), { cause }))
      const headers = {
        'content-type': 'application/json',
        accept: 'application/json',
        authorization: `Bearer ${token}`,
        'content-length': Buffer.byteLength(body),
      }
      const read = (response: http.IncomingMessage) => {
        const parts: Buffer[] = []
        response.on('data', (part: Buffer) => parts.push(part))
        response.on('error', fail)
        response.on('end', () => resolve({ status: response.statusCode!, text: Buffer.concat(parts).toString() }))
      }
      openRequest(target, { method: 'POST', agent, headers, signal }).then(
        (outgoing) => outgoing.on('response', read).on('error', fail).end(body),
        fail,
      )
    })

  return async function callUpstream(request: UpstreamCall): Promise<RpcReply> {
    const { method, params = {}, id, isWriting } = request
    const { status, text } = await post(JSON.stringify({ jsonrpc: '2.0', id, method, params }), request)
    if (status === 401) onTokenRefused()
    const { error, result } = fieldsOf(parseJson(text))
    if (isRpcError(error)) return { error }
    if (status >= 200 && status <= 299 && result !== undefined && result !== null) return { result }
    return { error: { code: -32000, message: describeStatus(status, isWriting) } }
  }
}

export type CallUpstream = ReturnType<typeof createUpstream>
