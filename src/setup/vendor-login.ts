import type { ChildProcess } from 'node:child_process'
import { stripVTControlCharacters } from 'node:util'
import { childProcesses } from '../base/child-processes.js'
import type { DiagnosisCode, LoginProgress } from '../shared/diagnosis.js'
import { messageOf } from '../shared/message-of.js'
import { type Result, refuse } from '../shared/result.js'
import { callTool, type VendorTool } from './login-status.js'
import { maskPersonal } from './mask-personal.js'
import { isMissingError } from './start-failures.js'

export const LOGIN_ARGS: ReadonlyMap<string, readonly string[]> = new Map([
  ['claude/claudeai', ['auth', 'login', '--claudeai']],
  ['claude/console', ['auth', 'login', '--console']],
  ['codex/default', ['login']],
])

export interface LoginResult {
  ok: boolean
  code: DiagnosisCode
  error: string | null
}
export type LoginEvent = Omit<LoginProgress, 'vendor' | 'loginId'>

export interface LoginHandle {
  /** Resolves once the login has ended and its process has exited. Never fails. */
  promise: Promise<LoginResult>
  cancel(): void
  /** Sends the browser's code to the tool; returns false when it wasn't written. */
  submitCode(code: string): boolean
}

interface LoginOptions extends Pick<VendorTool, 'binary' | 'env'> {
  checkStatus(): Promise<boolean>
  /** The tool already reported a login before: its status proves nothing, and only the command's own success counts. */
  wasLoggedIn?: boolean
  onEvent?(event: LoginEvent): void
  pollMs?: number
  timeoutMs?: number
  homedir?: string
}

/** An address at the very end of the output may continue in the next chunk. */
const ADDRESS_QUIET_MS = 500
const SUCCESS: LoginResult = { ok: true, code: 'ok', error: null }
const failure = (error: string): LoginResult => ({ ok: false, code: 'login_failed', error })
const launchFailure = (error: unknown): LoginResult => ({
  ok: false,
  code: isMissingError(error) ? 'binary_missing' : 'spawn_failed',
  error: messageOf(error),
})

/** The first address that isn't the tool's own callback listener. */
export const extractLoginUrl = (output: string) =>
  /https?:\/\/(?!localhost|127\.0\.0\.1)[^\s"'<>\p{Cc}]+/u.exec(output)?.[0] ?? null

/** One line from the end of a failed login's output, without addresses or personal data. */
export function summarizeLoginFailure(output: string, exitCode: number | null, homedir?: string): string {
  const withoutAddresses = stripVTControlCharacters(output).replace(/https?:\/\/\S*/g, '')
  const lines = maskPersonal(withoutAddresses, homedir)
    .replace(/(?![\t\n\r])\p{Cc}/gu, '')
    .split(/\r?\n/)
    .map((line) => line.trim())
  const detail = lines.filter(Boolean).slice(-2).join(' · ').slice(0, 300)
  const ending = exitCode === null ? '로그인 명령이 도중에 끝났어요' : `로그인 명령이 종료 코드 ${exitCode}로 끝났어요`
  return detail ? `${ending} · ${detail}` : ending
}

/** Runs a vendor tool's own browser login. Throws for a method that the vendor doesn't have. */
export function startLogin(vendor: string, method: string, options: LoginOptions): LoginHandle {
  const args = LOGIN_ARGS.get(`${vendor}/${method}`)
  if (!args) throw new Error(`지원하지 않는 로그인 방식: ${vendor}/${method}`)
  const { binary, env, wasLoggedIn = false, pollMs = 2_000, timeoutMs = 300_000, homedir } = options
  const isLoggedIn = () => options.checkStatus().catch(() => false)
  const timers: NodeJS.Timeout[] = []
  let child: ChildProcess | undefined
  let ended = false
  let output = ''
  let urlSent = false
  let urlTimer: NodeJS.Timeout | undefined
  /** The position in the output from which the next code prompt is searched; null once it was announced. */
  let promptFrom: number | null = 0
  let resolve: (result: LoginResult) => void
  const promise = new Promise<LoginResult>((settle) => {
    resolve = settle
  })

  function emit(event: LoginEvent) {
    try {
      options.onEvent?.(event)
    } catch (error) {
      console.warn('[login] 진행 상황을 전하지 못했어요:', messageOf(error))
    }
  }

  async function end(result: LoginResult) {
    if (ended) return
    ended = true
    for (const timer of [...timers, urlTimer]) clearTimeout(timer)
    // The credential files must not be touched while the process could still write them.
    if (child) await childProcesses.end(child)
    resolve(result)
    const unsuccessful = result.code === 'cancelled' ? 'cancelled' : 'failed'
    emit({ phase: result.ok ? 'done' : unsuccessful, ...result })
  }

  function sendUrl(url: string) {
    urlSent = true
    emit({ phase: 'url', url })
  }

  function read(text: string) {
    if (ended) return
    output += text
    clearTimeout(urlTimer)
    const url = urlSent ? null : extractLoginUrl(output)
    if (url && output.indexOf(url) + url.length < output.length) sendUrl(url)
    else if (url) urlTimer = setTimeout(sendUrl, ADDRESS_QUIET_MS, url)
    if (promptFrom !== null && /paste code/i.test(output.slice(promptFrom))) {
      promptFrom = null
      emit({ phase: 'waiting_code' })
    }
  }

  async function closed(exitCode: number | null) {
    if (ended) return
    if ((!wasLoggedIn || exitCode === 0) && (await isLoggedIn())) return end(SUCCESS)
    return end(
      failure(exitCode === 0 ? '로그인이 확인되지 않았어요' : summarizeLoginFailure(output, exitCode, homedir)),
    )
  }

  function pollLater() {
    const poll = async () => ((await isLoggedIn()) ? end(SUCCESS) : pollLater())
    if (!ended) timers.push(setTimeout(poll, pollMs))
  }

  try {
    child = childProcesses.start(binary.command, [...binary.args, ...args], { env, stdio: 'pipe' })
    for (const stream of [child.stdout, child.stderr]) stream?.setEncoding('utf8').on('data', read)
    // Without a listener, writing to a tool that has closed its input would end the app.
    child.stdin?.on('error', () => {})
    child.on('error', (error) => void end(launchFailure(error)))
    child.once('close', closed)
    const minutes = Math.max(1, Math.round(timeoutMs / 60_000))
    timers.push(setTimeout(end, timeoutMs, failure(`${minutes}분 안에 로그인이 끝나지 않았어요`)))
    if (!wasLoggedIn) pollLater()
    if (child.pid !== undefined) emit({ phase: 'started' })
  } catch (error) {
    void end(launchFailure(error))
  }

  return {
    promise,
    cancel: () => void end({ ok: false, code: 'cancelled', error: null }),
    submitCode(typed) {
      const code = typed.trim()
      if (!code || ended || !child?.stdin?.writable || child.exitCode !== null) return false
      child.stdin.write(`${code}\n`)
      promptFrom = output.length
      return true
    },
  }
}

export async function logout(vendor: string, tool: VendorTool): Promise<Result> {
  const args = vendor === 'claude' ? ['auth', 'logout'] : ['logout']
  const result = await callTool(tool, args, 15_000)
  if (result.failure?.reason === 'timeout') return refuse('로그아웃이 15초 안에 끝나지 않았어요')
  if (result.failure) return refuse(maskPersonal(result.failure.message))
  if (result.code === 0) return { ok: true }
  return refuse(maskPersonal(`${result.stderr}\n${result.stdout}`).trim().slice(0, 200) || `종료 코드 ${result.code}`)
}
