import { basename } from 'node:path'
import type { createAskBroker } from '../../sessions/ask-broker.js'
import type { BrowserContext } from '../../shared/browser.js'
import { messageOf } from '../../shared/message-of.js'
import type { PromptRunResult } from '../../shared/prompts.js'
import { fieldsOf, textOr } from '../../shared/read-value.js'
import type { SteerResult } from '../../shared/sessions.js'
import type { TaskIpcScope } from '../../tasks/request-router.js'
import type { Services } from '../services.js'
import type { AgentOptions } from '../session/agent-options.js'
import type { TaskSessions } from '../session/task-sessions.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import { describePage, type PromptRequest } from '../turn/build-prompt.js'
import { CHANGED, type createPromptRun, NOT_READY } from '../turn/prompt-run.js'
import type { TurnWatch } from '../turn/turn-progress.js'
import type { TurnSteps } from '../turn/turn-steps.js'

/** JSON-RPC's code for a method that the agent doesn't support. */
const UNKNOWN_METHOD = -32601

interface ChatRequestDependencies {
  shop: Pick<TaskShop, 'prepareTurn'>
  sessions: TaskSessions
  options: AgentOptions
  askBroker: ReturnType<typeof createAskBroker>
  turnSteps: TurnSteps
  turnWatch: TurnWatch
  runPrompt: ReturnType<typeof createPromptRun>
  pagePart(): number
}

/** Handles the chat page's requests to the agent. Prompts and changes of settings run one after the other. */
export function handleChatRequests(
  services: Pick<Services, 'shell' | 'window' | 'urlLedger'>,
  task: TaskContext,
  requests: TaskIpcScope,
  parts: ChatRequestDependencies,
) {
  const { shop, sessions, options, askBroker, turnSteps, turnWatch, runPrompt } = parts
  let promptChain: Promise<unknown> = Promise.resolve()
  let stops = 0
  /** Resolves when the latest request has been sent to the agent, or has ended unsent. */
  let latestSent = Promise.resolve()
  /** The page of the user's latest words, which the agent knows: a tab of the work browser, or null for the web app. */
  let latestPage: BrowserContext | null | undefined

  function enqueue<Answer>(run: () => Promise<Answer>): Promise<Answer> {
    const answer = promptChain.then(run)
    promptChain = answer.catch(() => {})
    return answer
  }

  async function send(
    request: PromptRequest,
    { stopsBefore, part, onSent }: { stopsBefore: number; part: number; onSent(): void },
  ): Promise<PromptRunResult> {
    const wasStopped = () => stops !== stopsBefore
    const refusal = await shop.prepareTurn(sessions.settled, part)
    if (refusal) return { error: refusal }
    if (wasStopped()) return { stopReason: 'cancelled' }
    return runPrompt(request, { wasStopped, onSent })
  }

  /** A text that the turn hasn't taken names no page: it is about the one on which it was written, if that is still open. */
  function pageOf(reference: unknown) {
    const { captureBrowserContext } = task.features().browser
    if (reference !== undefined) return captureBrowserContext(reference)
    try {
      return captureBrowserContext(latestPage)
    } catch {
      return captureBrowserContext(undefined)
    }
  }

  /** Puts before a text for the running turn what is on screen, unless the agent knows that. */
  function withPage(text: string): string {
    const browserContext = task.features().browser.captureBrowserContext(undefined)
    const isKnown = browserContext?.tabId === latestPage?.tabId
    latestPage = browserContext
    if (isKnown) return text
    return describePage(task.features(), { text, screen: false, browserContext }).prefix + text
  }

  async function steer(text: string): Promise<SteerResult> {
    // Until then there is no turn to steer or stop: the text would overtake the request, or cancel it unsent.
    const request = latestSent
    await request
    turnWatch.interrupt()
    const session = sessions.current
    if (!session) return { outcome: 'failed', error: NOT_READY }
    const refusal = await turnSteps.refusal()
    if (refusal) return { outcome: 'failed', error: refusal }
    if (sessions.current !== session) return { outcome: 'failed', error: CHANGED }
    // The turn of a member who has signed out: this one's own agent answers next.
    if (sessions.isOfOtherMember()) return { outcome: 'promptRequired' }
    if (!session.steeringSupported) {
      // Its turn is stopped for the text: the agent would never learn what the running call has done.
      await turnWatch.waitForCalls()
      // At once: the text may take back what the next call would do.
      if (latestSent === request && task.state.get().turn.running) void turnSteps.stop(() => session.cancel())
      return { outcome: 'unsupported' }
    }
    const opensTurn = !task.state.get().turn.running
    const { outcome = 'steered', error } = await session.steer(text)
    if (outcome === 'startedNewTurn') {
      if (opensTurn) turnSteps.beginSteered()
      turnWatch.restart()
      await enqueue(turnWatch.waitForTurnQuiet)
      if (opensTurn) await turnSteps.endSteered(session.disposed)
    } else if (outcome !== 'promptRequired' && outcome !== 'failed') {
      turnWatch.steer()
    }
    return { outcome, ...(error && { error }) }
  }

  requests.handle('agent.send', (_event, text, attachments, sendOptions) => {
    sessions.wake()
    const { screen, browser, taskCardEvent: cardEvent } = fieldsOf(sendOptions)
    try {
      // Captured before the request is queued: it keeps the tab that the user saw.
      const browserContext = pageOf(browser)
      latestPage = browserContext
      const request = {
        text: textOr(text, ''),
        attachments,
        screen: screen === true,
        browserContext,
      }
      let setSent = () => {}
      latestSent = new Promise<void>((done) => (setSent = done))
      const onSent = () => {
        setSent()
        task.features().taskCards.promptSent(cardEvent)
      }
      const arrived = { stopsBefore: stops, part: parts.pagePart(), onSent }
      return enqueue(() => send(request, arrived)).finally(setSent)
    } catch (error) {
      return { error: messageOf(error) }
    }
  })
  requests.handle('agent.steer', async (_event, text) => {
    try {
      const words = withPage(String(text))
      services.urlLedger.remember(words)
      return await steer(words)
    } catch (error) {
      const { code, message } = error as { code?: unknown; message: string }
      return code === UNKNOWN_METHOD ? { outcome: 'unsupported' } : { outcome: 'failed', error: message }
    }
  })
  requests.handle('agent.cancel', async () => {
    stops += 1
    await turnSteps.stop(() => sessions.current?.cancel())
  })
  requests.handle('agent.answer', (_event, askId, response) => {
    const answer = askBroker.answer(String(askId), response)
    task.activity.answer(String(askId))
    task.features().browser.endUse()
    return answer
  })
  const setOption: AgentOptions['setOption'] = (vendor, id, value) => {
    if (task.state.get().turn.running) task.turnNotice('답변이 끝나면 바꿀게요.')
    return enqueue(() => options.setOption(vendor, id, value))
  }
  requests.handle('agent.setOption', (_event, vendor, id, value) => setOption(vendor, id, value))
  requests.handle('agent.setModel', (_event, vendor, value) => setOption(vendor, 'model', value))

  requests.handle('agent.pickFiles', async () => {
    try {
      await task.features().ade.checkWorktree()
    } catch (error) {
      task.notice(messageOf(error))
      return []
    }
    const { canceled, filePaths } = await services.shell.dialog.showOpenDialog(services.window, {
      title: '첨부할 파일 고르기',
      defaultPath: task.state.get().project.worktreePath ?? undefined,
      properties: ['openFile', 'multiSelections'],
    })
    return canceled ? [] : filePaths.map((path) => ({ kind: 'path' as const, path, name: basename(path) }))
  })
}
