/*
 * Builds the function that passes each session record through review, turn watch, tool reader,
 * diagnostics, chat and browser, in that order. A record of subagent activity leaves this path
 * early. The only state kept between records is the set of shop calls still running, by which the
 * end of another tool is recognised and reported.
 */
import { createToolReader } from '../../media/url-ledger.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { createSubagentActivity } from '../../sessions/subagent-activity.js'
import type { SessionUpdate } from '../../shared/sessions.js'
import { parseMcpTitle, SHOP_SERVER } from '../../shared/transcript/tool-titles.js'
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
    turnWatch: TurnWatch
    /** A tool other than the shop's own has ended: it may have changed the shop's data. */
    onOtherToolEnd(): void
  },
) {
  const { subagents, turnWatch, onOtherToolEnd } = observers
  const shopCalls = new Set<string>()
  const readTool = createToolReader(urlLedger)

  function followCalls({ update }: SessionUpdate) {
    if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return
    const { toolCallId, title, name, status } = update
    // The update that ends a call may lack a usable title: an id remembered from an earlier update
    // still marks the call as the shop's.
    if (parseMcpTitle(title || name)?.server === SHOP_SERVER) shopCalls.add(toolCallId)
    if (status !== 'completed' && status !== 'failed') return
    // `delete` returns false for an id that was never noted, so one step forgets a finished shop
    // call and detects a foreign one.
    if (!shopCalls.delete(toolCallId)) onOtherToolEnd()
  }

  return (record: SessionUpdate, { opts: { vendor }, userCancelled }: AgentSessionBase) => {
    const { review, diagnostics, browser } = features()
    void runStep('review', () => review.observe(record))
    turnWatch.trackUpdate(record, { isStopped: userCancelled })
    // Review and the turn watch have already had this record; the steps below, chat included,
    // don't get it.
    if (record.update.sessionUpdate === 'subagent_activity') {
      subagents.update(record.update, { vendor })
      return
    }
    readTool(record)
    followCalls(record)
    void runStep('diagnostics', () => diagnostics.observe(record))
    sendToChat('agent.onUpdate', record)
    void runStep('browser', () => browser.observe(record))
  }
}
