import { ledgerTextOf } from '../../media/url-ledger.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { createAnswerTracker } from '../../sessions/answer-rewrite/answer-tracker.js'
import type { createSubagentActivity } from '../../sessions/subagent-activity.js'
import type { SessionUpdate } from '../../shared/sessions.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import type { TaskContext } from '../task-context.js'
import type { TurnWatch } from './turn-progress.js'

/**
 * The order in which each update of the agent is forwarded: to the features that track it first, then to the chat page.
 */
export function createUpdateFeed(
  { urlLedger }: Pick<Services, 'urlLedger'>,
  { sendToChat, features }: Pick<TaskContext, 'sendToChat' | 'features'>,
  observers: {
    subagents: ReturnType<typeof createSubagentActivity>
    answerTracker: ReturnType<typeof createAnswerTracker>
    turnWatch: TurnWatch
  },
) {
  const { subagents, answerTracker, turnWatch } = observers
  return (record: SessionUpdate, { opts: { vendor } }: AgentSessionBase) => {
    const { review, diagnostics, browser } = features()
    void runStep('review', () => review.observe(record))
    if (record.update.sessionUpdate === 'subagent_activity') {
      subagents.update(record.update, { vendor })
      return
    }
    urlLedger.remember(ledgerTextOf(record))
    answerTracker.observe(record)
    turnWatch.trackUpdate(record)
    void runStep('diagnostics', () => diagnostics.observe(record))
    sendToChat('agent.onUpdate', record)
    void runStep('browser', () => browser.observe(record))
  }
}
