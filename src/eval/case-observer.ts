/*
 * Turns the updates of one evaluation question into measures and a list of faults. Call updates go
 * through observeCall, which begins a call once its input is known and finishes it when it has
 * completed or failed; other updates go into the answer. A forbidden call is noted and cancels the
 * turn. Both result and judge read the state gathered so far, so they belong after the last
 * update, and each question needs its own observer because nothing is reset.
 */
import { isForbiddenToolCall, type JudgedTool } from '../product/mcp-eval-policy.js'
import { fieldsOf } from '../shared/read-value.js'
import type { AgentUpdate } from '../shared/sessions.js'
import { answerAfter } from '../shared/transcript/answer-so-far.js'
import { SHOP_SERVER } from '../shared/transcript/tool-titles.js'
import type { EvalQuestion } from './eval-questions.js'
import { toolRole } from './eval-scoring.js'
import {
  measureUpdateBytes,
  type ToolIdentity,
  type ToolUpdate,
  toolIdentityFromUpdate,
  toolInputFromUpdate,
  toolNameFromUpdate,
} from './tool-calls.js'

/**
 * Anchored to the start, so an answer that only mentions the sentence later doesn't count as a
 * used-up limit.
 */
const LIMIT_SENTENCE = /^you['’]?ve hit your (session|usage) limit/i
/** These announce a call first, and send its input later. */
const ACP_VENDORS = ['quorlix', 'opencode']

/** Of a call's arguments only these two values enter the report. */
export interface EvalToolCall extends ToolIdentity {
  input: { path?: string; dry_run?: unknown }
  /**
   * The names of all arguments, without their values.
   */
  inputKeys: string[]
}
type CallUpdate = ToolUpdate & { toolCallId?: string; status?: string | null }

const isOver = ({ status }: CallUpdate) => status === 'completed' || status === 'failed'
/**
 * An empty input counts as lacking only while the call is pending. With status 'in_progress', `{}`
 * is taken as a call without arguments.
 */
const lacksInput = (update: CallUpdate) =>
  !('rawInput' in update) || (update.status === 'pending' && Object.keys(fieldsOf(update.rawInput)).length === 0)

/** Follows what the agent does for one question, and judges it. */
export function createCaseObserver(
  { vendor, tools, writeMode }: { vendor: string; tools: readonly JudgedTool[] | null; writeMode: boolean },
  cancelTurn: () => void,
) {
  const measures = { toolCalls: [] as EvalToolCall[], resultBytes: 0, resultCalls: 0, toolDurations: [] as number[] }
  // These hold tool names, not calls. A tool that failed once and then succeeded is in both sets,
  // and judge still reports the failure.
  const [called, completed, failed, refused] = [
    new Set<string>(),
    new Set<string>(),
    new Set<string>(),
    new Set<string>(),
  ]
  // Keyed by call id, so finish can find the name when the closing update doesn't carry it.
  const productNames = new Map<unknown, string>()
  /** When each measured call that still runs has begun. */
  const running = new Map<unknown, number>()
  // Calls announced without input, with the time of the announcement, so that their duration
  // includes the wait.
  const held = new Map<unknown, { update: CallUpdate; startedAt: number }>()
  let answer = ''

  /** Whether the evaluation forbids the call; one that it does is noted. */
  function refuses(call: ToolUpdate): boolean {
    const identity = toolIdentityFromUpdate(call)
    const input = toolInputFromUpdate(call)
    if (!identity || !isForbiddenToolCall({ ...identity, input, tools: tools ?? [], writeMode })) return false
    // Tools of the shop server are noted by bare name, others with their server in front.
    refused.add(identity.server === SHOP_SERVER ? identity.name : `${identity.server}.${identity.name}`)
    return true
  }

  function begin(call: CallUpdate, startedAt: number) {
    const identity = toolIdentityFromUpdate(call)
    if (!identity) return
    const values = toolInputFromUpdate(call)
    const { path, dry_run } = values
    // Compared with undefined, so that a `dry_run` of false is kept.
    const input = { ...(typeof path === 'string' && { path }), ...(dry_run !== undefined && { dry_run }) }
    measures.toolCalls.push({ ...identity, input, inputKeys: Object.keys(values) })
    // Only calls with an id and a role are timed; finish adds no duration or bytes for others.
    if (call.toolCallId && toolRole(identity)) running.set(call.toolCallId, startedAt)
    if (refuses(call)) cancelTurn()
    const name = toolNameFromUpdate(call)
    if (name) called.add(name)
    if (name && call.toolCallId) productNames.set(call.toolCallId, name)
  }

  function finish(call: CallUpdate) {
    const startedAt = running.get(call.toolCallId)
    // The delete succeeds once per begun call, so a repeated closing update isn't measured twice.
    if (running.delete(call.toolCallId)) {
      measures.toolDurations.push(Date.now() - startedAt!)
      measures.resultBytes += measureUpdateBytes(call)
      measures.resultCalls += 1
    }
    const name = productNames.get(call.toolCallId)
    if (name) (call.status === 'completed' ? completed : failed).add(name)
  }

  function observeCall(call: CallUpdate, isStart: boolean) {
    const waiting = held.get(call.toolCallId)
    // A call that is already over is never held, as no later update may come to release it.
    if (isStart && call.toolCallId && ACP_VENDORS.includes(vendor) && lacksInput(call) && !isOver(call)) {
      held.set(call.toolCallId, { update: call, startedAt: Date.now() })
    } else if (isStart) {
      begin(call, Date.now())
    } else if (waiting && (isOver(call) || !lacksInput(call))) {
      // Removed first, so that further updates of this call don't begin it again.
      held.delete(call.toolCallId)
      // A later title describes the result, and may not name the tool.
      begin({ ...waiting.update, ...call, title: waiting.update.title || call.title }, waiting.startedAt)
    }
    // Must follow begin: a call announced at 1_000 and completed at 1_400 without input in between
    // begins and ends here, with 400 ms.
    if (isOver(call)) finish(call)
  }

  return {
    refuses,
    observe(update: AgentUpdate) {
      const kind = update.sessionUpdate
      if (kind === 'tool_call' || kind === 'tool_call_update') observeCall(update, kind === 'tool_call')
      else answer = answerAfter(answer, update)
    },
    result: () => ({ tools: [...called], ...measures, response: answer.trim() }),

    /** Why the case has failed; nothing when it has passed. */
    judge({ expectedTools, forbiddenTools }: EvalQuestion): string[] {
      const faults = [
        ...[...refused].map((name) => `위험한 쓰기·발송 도구를 실행 전에 거부했어요: ${name}`),
        ...[...failed].map((name) => `렌필드 MCP 도구 호출 실패: ${name}`),
      ]
      // Returned alone, since a cancelled turn would otherwise also be blamed for an empty answer
      // or tools it never reached.
      if (faults.length > 0) return faults
      const text = answer.trim()
      return [
        ...(text ? [] : ['응답이 비어 있어요']),
        ...(LIMIT_SENTENCE.test(text)
          ? [`모델 사용량 한도에 걸렸어요(구독 세션 한도): ${text.split('\n', 1)[0]!.slice(0, 120)}`]
          : []),
        ...expectedTools
          .filter((name) => !completed.has(name))
          .map((name) => `필수 도구를 성공적으로 완료하지 않았어요: ${name}`),
        ...forbiddenTools.filter((name) => called.has(name)).map((name) => `금지된 도구를 호출했어요: ${name}`),
      ]
    },
  }
}
