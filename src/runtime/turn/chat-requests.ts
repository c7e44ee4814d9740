/*
 * Registers the handlers for the chat page's requests to one task's agent. Prompts and option
 * changes wait in a promise queue, while steering, cancelling and answering go straight through,
 * since they must reach a turn that is still running. A steer that starts a turn of its own then
 * holds the queue until that turn is quiet. Cancelling also raises a counter that a prompt in
 * preparation compares before it runs.
 */
import { basename } from 'node:path'
import type { createAskBroker } from '../../sessions/ask-broker.js'
import type { TurnAnswer } from '../../shared/prompts.js'
import type { SteerResult } from '../../shared/sessions.js'
import type { TaskIpcScope } from '../../tasks/task-runtime.js'
import type { AppContext } from '../app-context.js'
import type { AgentOptions } from '../session/agent-options.js'
import type { TaskSessions } from '../session/task-sessions.js'
import type { TaskContext } from '../task-context.js'
import type { TaskShop } from '../task-shop.js'
import { NOT_READY } from './prompt-run.js'
import type { TurnMark } from './turn-mark.js'
import type { TurnWatch } from './turn-watch.js'

/** The other side of a JSON-RPC connection doesn't know the method. */
const UNKNOWN_METHOD = -32601

interface Parts {
  shop: Pick<TaskShop, 'prepareTurn'>
  sessions: TaskSessions
  options: AgentOptions
  questions: ReturnType<typeof createAskBroker>
  mark: TurnMark
  watch: TurnWatch
  runPrompt(text: string, attachments: unknown): Promise<TurnAnswer>
}

/** Answers what the chat page asks of the agent. Prompts and changes of settings run one after the other. */
export function answerChatRequests(app: AppContext, task: TaskContext, requests: TaskIpcScope, parts: Parts) {
  const { shop, sessions, options, questions, mark, watch, runPrompt } = parts
  let queue: Promise<unknown> = Promise.resolve()
  let stops = 0

  // The caller gets the real result or error, but the queue keeps a copy that never rejects.
  // Without it, one failed request would make all later ones fail unrun.
  function inTurn<Answer>(run: () => Promise<Answer>): Promise<Answer> {
    const answer = queue.then(run)
    queue = answer.catch(() => {})
    return answer
  }

  async function send(text: string, attachments: unknown): Promise<TurnAnswer> {
    // There may be nothing to cancel in the session during the two waits below. If the count was 2
    // here and a cancel makes it 3, the prompt ends as cancelled and never runs.
    const before = stops
    const refusal = await shop.prepareTurn()
    if (refusal) return { error: refusal }
    // Another shop or account may have called for another session just now.
    await sessions.settled()
    return stops === before ? runPrompt(text, attachments) : { stopReason: 'cancelled' }
  }

  async function steer(text: string): Promise<SteerResult> {
    const session = sessions.current
    if (!session) return { outcome: 'failed', error: NOT_READY }
    if (!session.steeringSupported) return { outcome: 'unsupported' }
    // Must be read before the steer, which may itself set a turn running.
    const opensTurn = !task.state.get().turn.running
    const { outcome = 'steered', error } = await session.steer(text)
    if (outcome === 'startedNewTurn') {
      if (opensTurn) mark.begin()
      watch.restart()
      // Prompts sent meanwhile wait behind this one, so they don't start in the middle of the
      // agent's new turn.
      await inTurn(watch.quiet)
      // Only a turn that was opened here is closed here; one that was already running keeps its
      // own mark.
      if (opensTurn) mark.end(session.disposed)
    } else if (outcome !== 'promptRequired' && outcome !== 'failed') {
      // The text went into the running turn. After promptRequired or failed nothing did, so the
      // watch isn't told.
      watch.steer()
    }
    return { outcome, ...(error && { error }) }
  }

  requests.handle('agent.send', (_event, text, attachments) =>
    inTurn(() => send(typeof text === 'string' ? text : '', attachments)),
  )
  requests.handle('agent.steer', async (_event, text) => {
    try {
      return await steer(String(text))
    } catch (error) {
      // An agent without the steering method counts as unsupported, not as failed.
      const { code, message } = error as { code?: unknown; message: string }
      return code === UNKNOWN_METHOD ? { outcome: 'unsupported' } : { outcome: 'failed', error: message }
    }
  })
  // Not queued: it would wait for the very prompt that it should stop. The count goes up first, so
  // it holds even without a session.
  requests.handle('agent.cancel', async () => {
    stops += 1
    task.activity.cancel()
    await sessions.current?.cancel()
  })
  requests.handle('agent.answer', (_event, askId, response) => {
    const answer = questions.answer(String(askId), response)
    task.activity.answer(String(askId))
    return answer
  })
  // Queued, so a change made during a prompt takes effect after it.
  requests.handle('agent.setOption', (_event, vendor, id, value) => inTurn(() => options.set(vendor, id, value)))
  requests.handle('agent.setModel', (_event, vendor, value) => inTurn(() => options.set(vendor, 'model', value)))

  requests.handle('agent.pickFiles', async () => {
    const { canceled, filePaths } = await app.shell.dialog.showOpenDialog(app.frame.window, {
      title: '첨부할 파일 고르기',
      properties: ['openFile', 'multiSelections'],
    })
    // The same shape as the page's other path attachments; closing the dialog gives an empty list,
    // not an error.
    return canceled ? [] : filePaths.map((path) => ({ kind: 'path' as const, path, name: basename(path) }))
  })
}
