import { NEXT_TASK_SCRIPT } from '../../../tools/next-task.js'
import type { ActResult, RecoveryStep } from '../tab-driver.js'
import type { PageCommand } from './command.js'
import { hasCode } from './refusals.js'

/** The longest wait for a page to handle an input, or to begin the navigation that it has requested. */
const REACTION_MS = 100

/** Until the page has handled the input, and with that reported the window that it opened. */
async function untilHandled(command: PageCommand) {
  const limit = command.sleep(REACTION_MS)
  await Promise.race([limit, command.read(NEXT_TASK_SCRIPT).catch(() => limit)])
  if (command.page.isNavigatingAway()) await limit
}

/** An action's result: the tab as it is now, what the action reports, and what it started. */
export async function report(command: PageCommand, fields: ActResult = {}): Promise<ActResult> {
  await untilHandled(command)
  return { ...command.page.info(), ...fields, ...command.page.takeStarted() }
}

/** The page reacted to an input before the action could finish: it navigated, closed itself, or opened a dialog. */
export const isReaction = (command: PageCommand, error: unknown) =>
  command.isDispatched && hasCode(error, 'document_changed', 'tab_closed', 'dialog_open')

/** Reports an input that the page reacted to as delivered. Any other error is thrown again. */
export function reportReaction(
  command: PageCommand,
  error: unknown,
  step: string,
  fields: ActResult,
  trace: RecoveryStep[] = [],
) {
  if (!isReaction(command, error)) throw error
  if (hasCode(error, 'dialog_open')) {
    return report(command, { ...fields, ...(trace.length > 0 && { recovery: [...trace, { step, ok: true }] }) })
  }
  const recovery = [...trace, { step, ok: true, code: 'document_changed' }]
  return report(command, { ...fields, documentChanged: true, recovery })
}
