import { randomUUID } from 'node:crypto'
import type { PermissionResult } from '@anthropic-ai/claude-agent-sdk'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { TOOL_REFUSED } from '../../sessions/permissions.js'
import { fieldsOf, listOf, textOr } from '../../shared/read-value.js'
import type { AskQuestion, PendingToolCall } from '../../shared/sessions.js'
import type { createPlanMemory } from './plan-file.js'
import { toolInfo } from './tool-info.js'

/** Tools that ask the user something. They are shown as cards, not as tool calls. */
export const CARD_TOOLS: ReadonlySet<string> = new Set(['AskUserQuestion', 'ExitPlanMode'])

// The model reads these texts. None says that the user closed something, or the model would blame the user.
const NO_ANSWER = '사용자가 이 질문에 답하지 않았어요. 필요하면 본문에서 다시 물어봐 주세요.'
const NOT_APPROVED =
  '사용자가 계획을 승인하지 않았어요. 계획 모드에 머물고, 필요하면 본문에서 무엇을 바꿀지 물어봐 주세요.'

type Fields = Record<string, unknown>
interface Call {
  toolUseID?: string
  signal?: AbortSignal
  /** Where Claude's shell is: it stays in a folder from one command to the next. */
  cwd?: string
}

const deny = (message: string): PermissionResult => ({ behavior: 'deny', message })

/**
 * Returns the questions that can be shown. Claude looks the answer up by the question's text, so the text is the id.
 */
const readQuestions = ({ questions }: Fields): AskQuestion[] =>
  listOf(questions)
    .map(fieldsOf)
    .filter(({ question }) => textOr(question, '') !== '')
    .map(({ question, header, options, multiSelect }) => ({
      id: textOr(question, ''),
      header: textOr(header, ''),
      question: textOr(question, ''),
      options: listOf(options)
        .map(fieldsOf)
        .filter(({ label }) => textOr(label, '') !== '')
        .map(({ label, description }) => ({ label: textOr(label, ''), description: textOr(description, '') })),
      multiSelect: Boolean(multiSelect),
      allowOther: true,
      secret: false,
    }))

/** Describes a call that has not run yet to the session's policy. */
export function pendingCall(name: string, input: Fields, { toolUseID, cwd }: Call = {}): PendingToolCall {
  const info = toolInfo(name, input)
  const rawInput = info.kind === 'execute' && cwd ? { ...input, cwd } : input
  return { toolCallId: toolUseID || randomUUID(), ...info, status: 'pending', rawInput }
}

/** Handles Claude Code's permission requests for tools: by the session's policy, or by the user's answer. */
export function createToolDecisions(
  session: Pick<AgentSessionBase, 'requestPermission' | 'askUser'>,
  plans: ReturnType<typeof createPlanMemory>,
) {
  async function askQuestions(input: Fields, { signal }: Call): Promise<PermissionResult> {
    const questions = readQuestions(input)
    const response = questions.length ? await session.askUser({ kind: 'question', questions }, { signal }) : null
    const given = response && 'answers' in response ? response.answers : {}
    const answers = questions.flatMap(({ id }) => {
      const texts = Object.hasOwn(given, id) ? given[id] : null
      return texts?.length ? [[id, texts.join(', ')] as const] : []
    })
    if (!answers.length) return deny(NO_ANSWER)
    return { behavior: 'allow', updatedInput: { ...input, answers: Object.fromEntries(answers) } }
  }

  async function askPlan(input: Fields, { signal }: Call): Promise<PermissionResult> {
    const response = await session.askUser({ kind: 'plan', plan: await plans.planOf(input) }, { signal })
    if (!response || !('approved' in response)) return deny(NOT_APPROVED)
    if (response.approved) return { behavior: 'allow', updatedInput: input }
    return deny(response.feedback ? `사용자가 계획 수정을 요청했어요: ${response.feedback}` : NOT_APPROVED)
  }

  return async (name: string, input: Fields = {}, call: Call = {}): Promise<PermissionResult> => {
    if (name === 'AskUserQuestion') return askQuestions(input, call)
    if (name === 'ExitPlanMode') return askPlan(input, call)
    const allowed = await session.requestPermission(pendingCall(name, input, call))
    return allowed ? { behavior: 'allow', updatedInput: input } : deny(TOOL_REFUSED)
  }
}
