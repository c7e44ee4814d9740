/*
 * Answers the requests that the server sends, by passing each to a handler chosen by its method
 * name. Command, file and permission approvals go through approve, which uses decide to tie the
 * user's decision to the running turn; questions use decide directly. Confirmations from MCP
 * servers take their own path through confirm, which adds a time limit and a notice when it gives
 * up. A request that no longer counts gets a refusal or an empty answer, while an unknown method
 * throws.
 */
import type { ElicitationAnswer } from '../../sessions/agent-session-options.js'
import type { AskRequest, AskResponse, PendingToolCall } from '../../shared/sessions.js'
import type { FileChange, RequestFields } from './protocol.js'
import { toQuestions } from './questions.js'
import { scriptOf } from './shell-command.js'
import type { TurnLock } from './turn-lock.js'

const ELICITATION_TIMEOUT_MS = 5 * 60_000
const FORM_MODES: ReadonlySet<unknown> = new Set(['form', 'openai/form', 'openaiForm'])
const ACTIONS: ReadonlySet<unknown> = new Set(['accept', 'decline', 'cancel'])

interface SessionCallbacks {
  threadId(): string | null
  /** The policy for tool calls. */
  requestPermission(toolCall: PendingToolCall): Promise<boolean>
  askUser(request: AskRequest): Promise<AskResponse | null>
  /** What an edit would change: its approval request doesn't say. */
  changesOf(itemId: string | undefined): FileChange[]
  /** False for a confirmation that stands for a tool call, if the user or the policy refuses that call. */
  allowsTool(request: unknown): Promise<boolean>
  /** Handles the confirmations that MCP servers ask for. */
  requestElicitation?(request: unknown, values: { signal: AbortSignal }): Promise<ElicitationAnswer> | ElicitationAnswer
  notice(text: string): void
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/**
 * Handles the Codex server's requests during a turn. An approval counts only while that turn runs, for it and for its
 * subagents: a decision after its end, or after the user's stop, is sent as a refusal.
 */
export function createServerRequests(
  owner: SessionCallbacks,
  turns: TurnLock,
  { elicitationTimeoutMs = ELICITATION_TIMEOUT_MS } = {},
) {
  /** Resolves with null when the request doesn't belong to the running turn, or no longer does. */
  async function decide<Answer>(params: RequestFields, ask: () => Promise<Answer>): Promise<Answer | null> {
    // Taken before the first await, so that the checks on both sides of the question concern the
    // same turn, even if another has started meanwhile.
    const turn = turns.current
    if (!(await turns.waitForCurrentTurn(params, turn))) return null
    const answer = await ask()
    // The user may take long to answer; a decision for a turn that has ended is dropped as null.
    return turns.isCurrentTurnRequest(params, turn) ? answer : null
  }

  async function approve(params: RequestFields, call: Omit<PendingToolCall, 'toolCallId' | 'status'>) {
    const toolCall: PendingToolCall = { toolCallId: params.itemId ?? '', status: 'pending', ...call }
    const allowed = await decide(params, () => owner.requestPermission(toolCall))
    // null means that the request lost its turn, not that the user refused, so it becomes cancel;
    // a plain no becomes decline.
    if (allowed === null) return 'cancel'
    return allowed ? 'accept' : 'decline'
  }

  async function confirm(params: RequestFields): Promise<ElicitationAnswer> {
    const refusal: ElicitationAnswer = { action: 'cancel', content: null }
    const cancelWith = (reason: string) => {
      owner.notice(reason)
      return refusal
    }
    const turn = turns.current
    // An MCP server may ask outside of a turn. Such a request is assigned to the running one.
    const isStandalone = params.turnId === null
    const isOwn = params.threadId === owner.threadId()
    // While the running turn has no id yet, any non-empty turn id passes for now; ask checks the
    // request again after the lock.
    const namesTurn = isText(params.turnId) && (turn?.id ?? params.turnId) === params.turnId
    const belongs = isOwn ? isStandalone || namesTurn : turns.isSubagentTurn(params)
    if (!turn || turn.over.signal.aborted || !belongs) return refusal
    if (!FORM_MODES.has(params.mode)) return cancelWith('이 앱은 URL 방식의 MCP 확인 요청을 지원하지 않아 취소했어요.')
    if (!owner.requestElicitation) return cancelWith('확인 창을 사용할 수 없어 MCP 요청을 취소했어요.')

    const answered = new AbortController()
    const { signal: turnOver } = turn.over
    // Aborts at the end of the turn, at the time limit or once confirm is done, whichever comes
    // first. closed turns that into a null, so the race below ends even if the dialog never
    // answers.
    const signal = AbortSignal.any([turnOver, answered.signal])
    const closed = new Promise<null>((resolve) => signal.addEventListener('abort', () => resolve(null), { once: true }))
    let timer: NodeJS.Timeout | undefined
    const ask = async (): Promise<ElicitationAnswer> => {
      await turn.locked
      // A standalone request has a null turnId, which is replaced with the running turn's id so
      // that it can match.
      const isCurrent = turns.isCurrentTurnRequest(
        isOwn && isStandalone ? { ...params, turnId: turn.id } : params,
        turn,
      )
      if (!isCurrent) return refusal
      // Without a time limit, like every permission.
      if (!(await owner.allowsTool(params))) return { action: 'decline', content: null }
      // The turn may have ended while allowsTool waited. Without this check the dialog would open
      // and a timer would start after confirm had already returned.
      if (signal.aborted) return refusal
      // Starts only after the tool is allowed, so the time spent on that permission doesn't count.
      timer = setTimeout(
        () => answered.abort('5분 동안 응답이 없어 확인 요청이 취소됐어요.'),
        elicitationTimeoutMs,
      ).unref()
      return owner.requestElicitation!(params, { signal })
    }
    try {
      const answer = await Promise.race([ask(), closed])
      // Tested before the answer, because closed wins with null, which would otherwise be taken
      // for an invalid answer. The abort reason becomes the text of the notice.
      if (signal.aborted) return cancelWith(String(signal.reason))
      // Caught just below, so an invalid answer leads to the error notice and is sent as cancel.
      if (!answer || !ACTIONS.has(answer.action)) throw new Error('The answer has no known action.')
      return { action: answer.action, content: answer.action === 'accept' ? (answer.content ?? null) : null }
    } catch {
      if (signal.aborted) return cancelWith(String(signal.reason))
      return cancelWith('확인 창 처리 중 오류가 발생해 MCP 요청을 취소했어요.')
    } finally {
      clearTimeout(timer)
      // Tells the dialog through its signal that nobody waits any longer, and stops an ask that is
      // still running after it lost the race.
      answered.abort()
    }
  }

  const handlers = new Map<string, (params: RequestFields) => Promise<object>>([
    [
      'item/commandExecution/requestApproval',
      async (params) => {
        const { command, cwd } = params
        const script = Array.isArray(command) ? command.join(' ') : scriptOf(command ?? '')
        const call = { title: script || '명령 실행', kind: 'execute', rawInput: { command: script, cwd } }
        return { decision: await approve(params, call) }
      },
    ],
    [
      'item/fileChange/requestApproval',
      async (params) => {
        const changes = owner.changesOf(params.itemId)
        // A moved file contributes both its old path and its new one; missing paths are dropped.
        const locations = changes
          .flatMap(({ path, kind }) => [path, kind?.move_path])
          .flatMap((path) => (path ? [{ path }] : []))
        const rawInput = { reason: params.reason ?? null, changes: changes.map(({ path, diff }) => ({ path, diff })) }
        return { decision: await approve(params, { title: '파일 변경', kind: 'edit', rawInput, locations }) }
      },
    ],
    [
      'item/permissions/requestApproval',
      async (params) => {
        const { permissions = {}, reason } = params
        const title = reason ?? '추가 권한 요청'
        const decision = await approve(params, { title, kind: 'permissions', rawInput: { permissions } })
        return { permissions: decision === 'accept' ? permissions : {}, scope: 'turn' }
      },
    ],
    [
      'item/tool/requestUserInput',
      async (params) => {
        const questions = toQuestions(params.questions)
        if (questions.length === 0) return { answers: {} }
        const answer = await decide(params, () => owner.askUser({ kind: 'question', questions }))
        if (!answer || !('answers' in answer)) return { answers: {} }
        // Wraps each list of texts: q1 with ["Yes"] becomes q1 with { answers: ["Yes"] }.
        const answers = Object.entries(answer.answers).map(([id, texts]) => [id, { answers: texts }])
        return { answers: Object.fromEntries(answers) }
      },
    ],
    ['mcpServer/elicitation/request', async (params) => ({ ...(await confirm(params)), _meta: null })],
  ])

  return async (method: string, params: RequestFields): Promise<object> => {
    const handle = handlers.get(method)
    if (!handle) throw new Error(`지원하지 않는 요청: ${method}`)
    return handle(params)
  }
}
