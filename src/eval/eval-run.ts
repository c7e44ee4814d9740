import { existsSync, mkdtempSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { isTimeout, withTimeout } from '../base/with-timeout.js'
import { createAgentSession } from '../drivers/create-agent-session.js'
import { prepareWorkspace } from '../product/agent-workspace.js'
import { autoApproveMcpElicitation } from '../product/mcp-elicitation.js'
import type { JudgedTool } from '../product/mcp-eval-policy.js'
import type { AgentSessionBase } from '../sessions/agent-session.js'
import type { AgentSessionOptions } from '../sessions/agent-session-options.js'
import { autoApprovePermission } from '../sessions/permissions.js'
import { messageOf } from '../shared/message-of.js'
import { isRecord } from '../shared/read-value.js'
import type { AgentMetricsRecord, McpServerEntry } from '../shared/sessions.js'
import { createCaseObserver } from './case-observer.js'
import type { EvalCoverage, EvalQuestion } from './eval-questions.js'
import { scoreReport } from './eval-scoring.js'

interface CaseContext {
  vendor: string
  /** The shop's tools; only the rule of the write mode reads them. */
  tools: readonly JudgedTool[] | null
  writeMode: boolean
  mcpServers: McpServerEntry[]
  sessionFactory(options: AgentSessionOptions): AgentSessionBase
  decidePermission: AgentSessionOptions['decidePermission']
  /** The session's folder, and the one that is deleted after the case. */
  makeWorkdir(): string | { cwd: string; cleanupDir: string }
}

export interface EvalRunConfig extends Partial<CaseContext> {
  vendor: string
  questions: readonly EvalQuestion[]
  coverage?: EvalCoverage | null
  /** Texts that must not appear in the report. */
  secrets?: readonly string[]
}

/** In an empty folder agents would search local files first. */
function makeTemporaryWorkspace() {
  const cleanupDir = mkdtempSync(join(tmpdir(), 'wfd-eval-'))
  return { cwd: prepareWorkspace(join(cleanupDir, 'workspace')), cleanupDir }
}

const DEFAULTS: Omit<CaseContext, 'vendor'> = {
  tools: null,
  writeMode: false,
  mcpServers: [],
  sessionFactory: createAgentSession,
  decidePermission: autoApprovePermission,
  makeWorkdir: makeTemporaryWorkspace,
}

/** Switches the user's own Codex skills off for one session: loading them costs every case many seconds. */
export function codexEvalEnv(vendor: string, codexHome = join(homedir(), '.codex')): Record<string, string> {
  if (vendor !== 'codex') return {}
  try {
    const folder = join(codexHome, 'skills')
    const paths = readdirSync(folder).map((name) => join(folder, name, 'SKILL.md'))
    const config = paths.filter(existsSync).map((path) => ({ path, enabled: false }))
    return config.length > 0 ? { CODEX_CONFIG: JSON.stringify({ skills: { config } }) } : {}
  } catch {
    return {}
  }
}

/** A copy in which no text holds a secret. */
function redact<Value>(value: Value, secrets: readonly string[]): Value {
  const inner = (part: unknown) => redact(part, secrets)
  if (typeof value === 'string') {
    return secrets.filter(Boolean).reduce((text, secret) => text.replaceAll(secret, '[REDACTED]'), value) as Value
  }
  if (Array.isArray(value)) return value.map(inner) as Value
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, inner(part)])) as Value
}

/** Asks one question in a session of its own. Never fails, and never waits for an agent that hangs. */
async function runCase(question: EvalQuestion, context: CaseContext) {
  const { vendor, mcpServers } = context
  const startedAt = Date.now()
  const remaining = () => Math.max(1, question.timeoutMs - (Date.now() - startedAt))
  const tooLate = `제한 시간(${question.timeoutMs}ms) 초과`
  let session: AgentSessionBase | undefined
  let cleanupDir: string | undefined
  const cancel = () => void session?.cancel().catch(() => {})
  const observer = createCaseObserver(context, cancel)
  const metrics: AgentMetricsRecord[] = []
  let stopReason: string | null = null
  let failure: string | null = null

  try {
    const workdir = context.makeWorkdir()
    cleanupDir = typeof workdir === 'string' ? workdir : workdir.cleanupDir
    session = context.sessionFactory({
      vendor,
      cwd: typeof workdir === 'string' ? workdir : workdir.cwd,
      mcpServers,
      // No agent may inherit the shop's token from the runner.
      env: { WRENFIELD_MCP_TOKEN: '', APP_SERVER_LOGS: '', ...codexEvalEnv(vendor) },
      onMetrics: (record) => metrics.push(record),
      onUpdate: ({ update }) => observer.observe(update),
      decidePermission: (request) => (observer.refuses(request.toolCall) ? null : context.decidePermission(request)),
      // Codex requests confirmation this way before a tool that may write, also for a dry run. The proxy rejects
      // forbidden calls.
      requestElicitation: (request, values) => autoApproveMcpElicitation(request as object, values),
    })
    await withTimeout(session.start(), remaining(), `${tooLate}: 세션 시작`)
    stopReason = (await withTimeout(session.prompt(question.prompt), remaining(), tooLate)).stopReason ?? null
  } catch (error) {
    failure = messageOf(error)
    if (isTimeout(error)) {
      stopReason = 'timeout'
      cancel()
    }
  }
  try {
    session?.dispose()
  } catch {
    // Its process may have exited already. The run continues.
  }
  if (cleanupDir) await rm(cleanupDir, { recursive: true, force: true }).catch(() => {})

  const errors = failure === null ? observer.judge(question) : [failure]
  return {
    id: question.id,
    passed: errors.length === 0,
    durationMs: Date.now() - startedAt,
    stopReason,
    ...observer.result(),
    errors,
    ...(metrics.length > 0 && { metrics }),
  }
}

export type EvalCase = Awaited<ReturnType<typeof runCase>>

/** Asks the questions one after the other, and returns the scored report without secrets. */
export async function runEval({ questions, coverage = null, secrets = [], ...config }: EvalRunConfig) {
  const startedAt = new Date().toISOString()
  const cases: EvalCase[] = []
  for (const question of questions) {
    const result = await runCase(question, { ...DEFAULTS, ...config })
    cases.push(result)
    console.log(
      `${result.passed ? 'PASS' : 'FAIL'} ${result.id} (${result.durationMs}ms, 도구 ${result.tools.length}개)`,
    )
  }
  const passed = cases.filter((result) => result.passed).length
  const report = {
    vendor: config.vendor,
    startedAt,
    finishedAt: new Date().toISOString(),
    summary: { total: cases.length, passed, failed: cases.length - passed },
    scores: scoreReport(cases, questions, { coverage }),
    cases,
  }
  return redact(report, secrets)
}

export type EvalReport = Awaited<ReturnType<typeof runEval>>
