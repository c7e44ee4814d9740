import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { withTimeout } from '../../base/with-timeout.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import { BATCH_TIMED_OUT, BATCH_TIMEOUT_MS } from './screen-tool-shared.js'

export const NO_BRIDGE = '이 화면에는 폼 브리지가 없어요. screen_* 도구를 쓰세요.'
export const END_SUMMARY = '에이전트가 폼 작업을 마쳤어요'
export const ABORTED =
  '사용자가 중단했어요. 이번 요청에서는 폼을 더 만지지 않아요. 다음 요청에서 다시 시작할 수 있어요.'
export const BUSY = '앞선 폼 작업이 아직 끝나지 않았어요. 이번 요청에서는 폼을 더 만지지 않아요.'
export const NOT_DONE = '실행하지 못했어요.'
export const NOT_READ = '현재 값을 읽지 못했어요.'
const BINDING_CHANGED = '매니페스트 뒤 문서·URL 또는 폼이 바뀌었어요. form_manifest를 다시 부르세요.'
const BATCH_UNBOUND = '폼 문서·URL 또는 대상이 바뀌었거나 배치 시간이 끝났어요.'

export type FormAction =
  | { kind: 'set_field'; fieldId: string; value: unknown }
  | { kind: 'invoke'; id: string }
  | { kind: 'read'; fieldId?: string }

export interface FormActionResult {
  ok: boolean
  value?: unknown
  error?: string
}

interface FormState {
  phase?: string
  abortRequested?: boolean
}

/** Identifies one form object in one document. */
interface FormPageContext {
  screenId: string
  bridgeId: number
  documentId: number
  url: string
}

interface FormManifestInfo {
  screenId: string
  manifest: unknown
  state?: FormState
  context: FormPageContext
}

interface Batch {
  token: string
  binding: FormPageContext
  deadline: number
}

export interface FormBatchResult {
  ok: boolean
  error?: string
  completed: { index: number; fieldId: string; value?: unknown }[]
  failure?: { error: string } & ({ index: number; fieldId: string } | { phase: 'binding' | 'observation' })
  current?: unknown
}

// Functions in the page. Each receives the page's form object, and one argument that is passed as JSON.
const CONTEXT_FN = `(form, token) => {
  const ids = (window.__WF_AGENT_FORM_BRIDGES__ ??= new WeakMap())
  if (!ids.has(form)) ids.set(form, (window.__WF_AGENT_FORM_BRIDGE_SEQ__ = (window.__WF_AGENT_FORM_BRIDGE_SEQ__ ?? 0) + 1))
  if (token) window.__WF_AGENT_FORM_BATCH_TOKEN__ = token
  return { screenId: form.screenId, bridgeId: ids.get(form), documentId: performance.timeOrigin, url: location.href }
}`
const MANIFEST_FN = `(form) =>
  ({ screenId: form.screenId, manifest: form.manifest(), state: form.state(), context: (${CONTEXT_FN})(form) })`
const STATE_FN = '(form) => form.state()'
const EXECUTE_FN = `(form, { action, batch }) => {
  const isBound = !batch || (
    window.__WF_AGENT_FORM_BATCH_TOKEN__ === batch.token &&
    window.__WF_AGENT_FORM_BRIDGES__?.get(form) === batch.binding.bridgeId &&
    performance.timeOrigin === batch.binding.documentId &&
    location.href === batch.binding.url &&
    Date.now() < batch.deadline
  )
  return isBound ? form.execute(action) : { ok: false, error: '${BATCH_UNBOUND}' }
}`
const END_FN = `(form, summary) => {
  if (form.state().phase === 'driving') form.end(summary)
}`

/**
 * Operates the form object that a campaign screen offers. It adds what the page cannot know: time limits, and that the
 * user's stop applies to the rest of the turn. `evaluate` must reject when the document is replaced.
 */
export function createFormBridge(
  page: { evaluate<Value>(expression: string): Promise<Value> },
  { timeoutMs = 25_000 } = {},
) {
  let lastAction = 0
  let hasWritten = false
  let isAborted = false
  /** An action is running in the page, perhaps long after its caller's time limit. */
  let isPageBusy = false
  /** The action whose caller is still waiting. */
  let awaited: Promise<unknown> | null = null

  /** Null on a screen without a form object. */
  function start<Value>(pageFunction: string, argument: unknown = null) {
    const parsed = `JSON.parse(${JSON.stringify(JSON.stringify(argument))})`
    return page.evaluate<Value | null>(
      `window.__WF_POSSESSION__ ? (${pageFunction})(window.__WF_POSSESSION__, ${parsed}) : null`,
    )
  }
  const limited = <Value>(call: Promise<Value>) =>
    withTimeout(call, timeoutMs, `화면 폼이 ${Math.round(timeoutMs / 1000)}초 안에 응답이 없어요.`)
  const manifest = () => limited(start<FormManifestInfo>(MANIFEST_FN))

  async function run(action: FormAction, batch?: Batch): Promise<FormActionResult> {
    if (hasWritten) {
      // The user may have stopped just after the last write, too late for its result to report it.
      const state = await limited(start<FormState>(STATE_FN)).catch(() => null)
      isAborted = state?.abortRequested === true && state.phase !== 'driving'
      if (isAborted) return refuse(ABORTED)
    }
    // Before the call: a write that times out may still have reached the form.
    hasWritten ||= action.kind !== 'read'
    isPageBusy = true
    const call = start<FormActionResult>(EXECUTE_FN, { action: { ...action, actionId: `a${++lastAction}` }, batch })
    const result = await limited(call.finally(() => (isPageBusy = false)))
    if (result?.ok === false && String(result.error).includes('사용자가 중단')) isAborted = true
    // When the form disappears during a batch, the agent must not continue with the screen tools.
    return result ?? refuse(batch ? BATCH_UNBOUND : NO_BRIDGE)
  }

  async function execute(action: FormAction, batch?: Batch): Promise<FormActionResult> {
    if (isAborted) return refuse(ABORTED)
    if (isPageBusy || awaited) return refuse(BUSY)
    const running = run(action, batch).finally(() => (awaited = null))
    awaited = running
    return running
  }

  /** Writes fields of one form object in order, stops at the first failure, and reads the form once at the end. */
  async function setFields(
    fields: { fieldId: string; value: unknown }[],
    settle: () => Promise<unknown>,
  ): Promise<FormBatchResult> {
    const info = await manifest()
    if (!info) return { ok: false, error: NO_BRIDGE, completed: [] }
    const batch = { token: randomUUID(), binding: info.context, deadline: Date.now() + BATCH_TIMEOUT_MS }
    const unbound = await limited(start<FormPageContext>(CONTEXT_FN, batch.token)).then(
      (context) => (isDeepStrictEqual(context, info.context) ? null : BINDING_CHANGED),
      messageOf,
    )
    if (unbound !== null) return { ok: false, completed: [], failure: { phase: 'binding', error: unbound } }

    const attempt = (action: FormAction) =>
      execute(action, batch).catch((error): FormActionResult => refuse(messageOf(error)))
    const completed: FormBatchResult['completed'] = []
    let failure: FormBatchResult['failure']
    for (const [index, { fieldId, value }] of fields.entries()) {
      const result =
        Date.now() < batch.deadline ? await attempt({ kind: 'set_field', fieldId, value }) : refuse(BATCH_TIMED_OUT)
      if (result.ok === false) {
        failure = { index, fieldId, error: result.error || NOT_DONE }
        break
      }
      completed.push({ index, fieldId, value: result.value })
    }
    if (completed.length === 0) return { ok: false, completed, failure }
    await settle()
    const reading = await attempt({ kind: 'read' })
    if (reading.ok === false) failure ??= { phase: 'observation', error: reading.error || NOT_READ }
    return { ok: !failure, completed, failure, current: reading.ok === false ? undefined : reading.value }
  }

  return {
    manifest,
    execute,
    setFields,
    /** Closes the page's driving panel if this turn has written. Never fails. */
    async endTurn() {
      // A pending action must not reach the form after it has ended.
      await awaited?.catch(() => {})
      isAborted = false
      if (!hasWritten) return
      hasWritten = false
      await limited(start(END_FN, END_SUMMARY)).catch(() => {})
    },
  }
}

export type FormBridge = ReturnType<typeof createFormBridge>
