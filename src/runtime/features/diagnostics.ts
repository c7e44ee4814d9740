/*
 * Passes a task's sessions, turns and errors to the shared diagnostics under the task's id.
 * Privacy is asked again for each event, since a conversation can become private midway, and
 * content is then replaced before it is handed on. Starting a session renews the guard through
 * which its updates pass, and the id from a turn's beginning is kept for its end.
 */
import { keysIn } from '../../sessions/mask-secrets.js'
import type { Diagnostics } from '../../setup/diagnostics/diagnostics.js'
import { createDiagnosticsPrivacy } from '../../setup/diagnostics/privacy.js'
import { SHOP_SERVER } from '../../shared/transcript/tool-titles.js'
import { currentModel } from '../task-state.js'
import type { DiagnosticsFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** Records a task's sessions and turns; for a private conversation only the events' types, without content. */
export function addDiagnostics(
  { task, sessions }: Pick<TaskParts, 'task' | 'sessions'>,
  diagnostics: Diagnostics,
): DiagnosticsFeature {
  const privateGuard = createDiagnosticsPrivacy({ privateSession: true })
  let sessionGuard = createDiagnosticsPrivacy()
  let turnId: string | null = null

  // Either source is enough. The conversation's mark is looked up by the task's id, so it also
  // counts while there is no current session.
  const isPrivate = () => Boolean(sessions.current?.privateDiagnostics) || diagnostics.isPrivateConversation(task.id)
  // Hands the data on as it is: a caller whose data has content must filter it first, as the
  // methods below do.
  const record: DiagnosticsFeature['record'] = (type, data) => diagnostics.record(type, data, task.id)
  const agent = () => ({ vendor: task.state.get().vendor, model: currentModel(task.state.get()).model })

  return {
    isPrivate,
    record,

    sessionStarted({ sessionId, usedMcpNames, opts }) {
      // The session's keys are registered before its first event is recorded below, so that they
      // are known as secrets by then.
      for (const key of keysIn(opts.env)) diagnostics.hideSecret(key)
      sessionGuard = createDiagnosticsPrivacy()
      const { account = null } = task.state.get().agent
      diagnostics.setSessionId(sessionId, task.id)
      const facts = {
        account: isPrivate() ? null : account,
        mcp_connected: usedMcpNames.includes(SHOP_SERVER),
        session_id: sessionId,
      }
      record('session.ready', { ...agent(), ...facts })
    },

    recordSessionEvent({ type, data }) {
      // In a private conversation the driver's own type is dropped along with the data. Otherwise
      // an empty type becomes 'diagnostic', and missing data an empty object.
      if (isPrivate()) record('session.private-diagnostic')
      else record(type || 'diagnostic', data ?? {})
    },

    beginTurn({ text, attachments }) {
      turnId = diagnostics.beginTurn({
        conversationId: task.id,
        userText: text,
        attachments: Array.isArray(attachments) ? attachments : [],
        privateMode: isPrivate(),
        ...agent(),
      })
    },

    observe(update) {
      record('session.update', (isPrivate() ? privateGuard : sessionGuard).protectUpdate(update))
    },

    recordError(error) {
      // A new Error takes the place of the original, so neither its message nor its stack is
      // passed on, yet the failure still counts.
      const recorded = isPrivate() ? new Error('Computer-enabled session error') : error
      diagnostics.recordError(recorded, { ...agent(), conversationId: task.id })
    },

    async endTurn({ failed }) {
      // The id is null until the first turn has begun, and then there is nothing to end.
      if (turnId) await diagnostics.endTurn(turnId, { reason: failed ? 'error' : 'turn' })
    },
  }
}
