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

function describeStatus(status: number, { isReadable, isWriting }: { isReadable: boolean; isWriting?: boolean }) {
  if (status === 401) return SIGNED_OUT
  const problem = isReadable ? `렌필드 MCP HTTP ${status}` : `렌필드 MCP 응답을 읽지 못했어요 (HTTP ${status})`
  return isWriting ? `${problem}. ${CHECK_FIRST}` : problem
}

const SIGNED_OUT = '렌필드 로그인이 끝났어요. 렌필드에서 다시 로그인해 주세요.'
/** Thrown when the server has refused an old token, and there is a new one: the request can be handled once more. */
export const TOKEN_RENEWED = new Error(SIGNED_OUT)

/** Returns a function that calls the shop's MCP server, which is stateless: there is no session to open. */
export function createUpstream(url: string, renewToken: (refused: string) => Promise<boolean> = async () => false) {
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
    if (status === 401 && (await renewToken(request.token))) throw TOKEN_RENEWED
    const answer = parseJson(text)
    const { error, result } = fieldsOf(answer)
    if (isRpcError(error)) return { error }
    const isSuccess = status >= 200 && status <= 299
    if (isSuccess && result !== undefined && result !== null) return { result }
    const isReadable = isRecord(answer) && !isSuccess
    return { error: { code: -32000, message: describeStatus(status, { isReadable, isWriting }) } }
  }
}

export type CallUpstream = ReturnType<typeof createUpstream>
