import type { ActResult, RecoveryStep } from '../tab-driver.js'
import type { PageCommand } from './command.js'
import { hasCode } from './refusals.js'

/** How long a window or a download that an action started takes to be reported. */
const EVENTS_MS = 100

/** An action's result: the tab as it is now, what the action reports, and what it started. */
export async function report(command: PageCommand, fields: ActResult = {}): Promise<ActResult> {
  await command.sleep(EVENTS_MS)
  return { ...command.page.info(), ...fields, ...command.page.started() }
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
