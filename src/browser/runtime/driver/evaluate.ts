/*
 * Runs the agent's own code once, or polls a condition until it holds or time runs out. Both find
 * a target frame first and evaluate an expression there. Values come back as plain JSON data of
 * limited size.
 */
import type { Protocol } from 'devtools-protocol'
import { messageOf } from '../../../shared/message-of.js'
import type { ActArguments, ActResult } from '../tab-driver.js'
import type { PageCommand } from './command.js'
import { codeTarget, frameTarget } from './frames.js'
import { IS_MET, invocation, SELECTOR_SHOWN, SERIALISE, TEXT_SHOWN } from './page-functions.js'
import { endsCommand, hasCode, refusal, unlessEnded } from './refusals.js'
import { report, reportReaction } from './results.js'

const MAX_EVAL_BYTES = 65_536
const LOST_CONTEXT = /Cannot find context|Execution context was destroyed|Inspected target navigated/i

async function plainValue(
  command: PageCommand,
  result: Protocol.Runtime.RemoteObject,
  sessionId: string,
): Promise<unknown> {
  // Holding the object first lets `dispose` release it even if reading it fails.
  const remote = command.hold(result, sessionId)
  if (remote && result.type === 'object') {
    const { text } = await command.call<{ text?: string }>(remote, SERIALISE, MAX_EVAL_BYTES)
    try {
      return JSON.parse(text ?? '')
    } catch {
      throw refusal('output_limit')
    }
  }
  // A bigint comes back as its text, such as 12n. What has no JSON value, such as NaN or a
  // function, becomes null.
  const value = (result.type === 'bigint' ? result.unserializableValue : result.value) ?? null
  // The limit counts the quotes too: 65,534 plain ASCII letters just fit, one more is refused.
  if (Buffer.byteLength(JSON.stringify(value)) > MAX_EVAL_BYTES) throw refusal('output_limit')
  return value
}

export async function evaluate(command: PageCommand, code: string, frame?: string) {
  const target = await codeTarget(command, frame)
  // Connecting comes before `willChange`, so a failed connection is not taken for code that may
  // have run.
  await command.page.connect()
  command.willChange()
  let value: unknown
  try {
    value = await plainValue(command, await command.evaluate(code, target, { userGesture: true }), target.sessionId)
  } catch (error) {
    return reportReaction(command, error, 'evaluate', { value: null })
  }
  return report(command, { value, ...(target.isolated && { isolated: true }) })
}

/** Requires an unguarded command: the wait continues when the document is replaced. */
export async function waitFor(
  command: PageCommand,
  { selector, text, code, frame, timeoutMs = 5_000, intervalMs = 100 }: Extract<ActArguments, { action: 'waitFor' }>,
): Promise<ActResult> {
  // The line break before the bracket keeps a trailing line comment in the code from swallowing
  // it.
  const [condition, another] = [
    selector && invocation(SELECTOR_SHOWN, selector),
    text && invocation(TEXT_SHOWN, text),
    code && `(${code}\n)`,
  ].filter(Boolean)
  if (!condition || another) throw refusal('invalid_arguments')
  const findTarget = () => (code ? codeTarget : frameTarget)(command, frame)
  let target = await findTarget()
  const start = Date.now()
  for (;;) {
    const matched = await command.read<boolean>(`(${IS_MET})(${condition})`, target).catch((error: unknown) => {
      // An error in the condition itself would recur, so it ends the wait. A context lost to a
      // navigation counts as not met yet.
      if (endsCommand(error) || (hasCode(error, 'evaluation_error') && !LOST_CONTEXT.test(messageOf(error))))
        throw error
      return false
    })
    const waitedMs = Date.now() - start
    if (matched) return { ...command.page.info(), matched, waitedMs }
    // Checked after the read, so even a timeout of 0 tests the condition once.
    if (waitedMs >= timeoutMs) throw refusal('wait_timeout')
    await command.sleep(intervalMs)
    target = (await findTarget().catch(unlessEnded)) ?? target
  }
}
