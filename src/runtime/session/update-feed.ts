/*
 * Returns the function that receives each record a session emits. Subagent activity goes to the
 * subagent tracker alone and ends there. Every other record passes the URL ledger, the answer
 * tracker and the turn watch, in that order, and is then sent to the page.
 */
import { ledgerTextOf } from '../../media/url-ledger.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { createAnswerTracker } from '../../sessions/answer-rewrite.js'
import type { createSubagentActivity } from '../../sessions/subagent-activity.js'
import type { SessionUpdate } from '../../shared/sessions.js'
import type { AppContext } from '../app-context.js'
import type { TaskContext } from '../task-context.js'
import type { TurnWatch } from '../turn/turn-watch.js'

/** Passes on what the agent does: to all who keep track of it first, then to the chat page. */
export function createUpdateFeed(
  { urlLedger }: Pick<AppContext, 'urlLedger'>,
  { send }: Pick<TaskContext, 'send'>,
  followers: {
    subagents: ReturnType<typeof createSubagentActivity>
    answers: ReturnType<typeof createAnswerTracker>
    watch: TurnWatch
  },
) {
  const { subagents, answers, watch } = followers
  return (record: SessionUpdate, { opts: { vendor } }: AgentSessionBase) => {
    if (record.update.sessionUpdate === 'subagent_activity') {
      subagents.update(record.update, { vendor })
      return
    }
    // These three run synchronously before `send`, so an exception in one of them also keeps the
    // record from the page.
    urlLedger.remember(ledgerTextOf(record))
    answers.observe(record)
    watch.observe(record)
    send('agent.onUpdate', record)
  }
}
