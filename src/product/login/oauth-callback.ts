/*
 * Turns one browser redirect into a promise for the authorization code. The requests, the timer
 * and the abort signal all settle the same promise; the first one wins, as a settled promise
 * ignores later calls. A caller sends `redirectUri` to the login server, awaits `code`, and has to
 * call `close()` on success and failure alike, or the server and the timer stay.
 */
import { createServer } from 'node:http'
import { listenOnLoopback } from '../../base/loopback.js'

const WAIT_MS = 5 * 60_000
const ORIGIN = 'http://127.0.0.1'

const pageWith = (text: string) => `<!doctype html>
<html lang="ko">
<meta charset="utf-8">
<title>렌필드 데스크톱</title>
<p>${text}</p>`

/** Listens on a loopback address for the login page's redirect. */
export async function openCallback(state: string, signal?: AbortSignal) {
  // The promise runs its executor at once, so this is set before the server or the timer can use
  // it.
  let settle: { resolve: (code: string) => void; reject: (error: Error) => void }
  const code = new Promise<string>((resolve, reject) => {
    settle = { resolve, reject }
  })
  // It may be rejected before the caller awaits it.
  code.catch(() => {})

  const server = createServer((request, response) => {
    // Any local program can send requests, also with an invalid address.
    const address = URL.canParse(request.url!, ORIGIN) ? new URL(request.url!, ORIGIN) : null
    // Other paths get a 404 and leave the wait going.
    if (address?.pathname !== '/callback') return response.writeHead(404).end()
    const { searchParams } = address
    const [error, given] = [searchParams.get('error'), searchParams.get('code')]
    const problem = error
      ? `인증 거부: ${error}`
      : searchParams.get('state') !== state
        ? 'state 불일치'
        : !given && '로그인 페이지가 인증 코드를 보내지 않았어요. 다시 시도해 주세요.'
    response.writeHead(problem ? 400 : 200, { 'content-type': 'text/html; charset=utf-8', connection: 'close' })
    response.end(
      pageWith(
        problem ? '연결하지 못했어요. 렌필드 데스크톱에서 다시 시도해 주세요.' : '연결됐어요. 이 창은 닫아도 됩니다.',
      ),
    )
    if (problem) settle.reject(new Error(problem))
    else settle.resolve(given!)
  })
  const port = await listenOnLoopback(server)

  const timer = setTimeout(
    () => settle.reject(new Error('연결 창이 5분 안에 완료되지 않았어요. 다시 시도해 주세요.')),
    WAIT_MS,
  )
  const onAbort = () => settle.reject(signal!.reason)
  // A signal that has already been aborted emits no further event, so the listener alone would
  // miss it.
  if (signal?.aborted) onAbort()
  signal?.addEventListener('abort', onAbort)

  return {
    redirectUri: `${ORIGIN}:${port}/callback`,
    code,
    close() {
      clearTimeout(timer)
      signal?.removeEventListener('abort', onAbort)
      server.close()
    },
  }
}
