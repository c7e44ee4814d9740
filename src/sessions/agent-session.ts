import type { ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import { childProcesses } from '../base/child-processes.js'
import type { VendorBinary } from '../shared/diagnosis.js'
import { messageOf } from '../shared/message-of.js'
import type {
  AgentMetricsRecord,
  AgentUpdate,
  AskRequest,
  AskResponse,
  ConfigOption,
  PendingToolCall,
  PromptBlock,
  PromptResult,
  SessionUpdate,
  SteerResult,
} from '../shared/sessions.js'
import type { AgentSessionOptions, FigmaLogin, FigmaStatus, SessionExit, SessionInit } from './agent-session-options.js'
import { createAnswerText } from './answer-text.js'
import { type Delay, describeDelay, stopReasonOf } from './failure-words.js'
import { FigmaLoginRefusal } from './figma-mcp.js'
import { createMaskedLog, type MaskedLog, scrubSecrets } from './mask-secrets.js'
import { PERMISSION_OPTIONS } from './permissions.js'
import { beginMeasurement, endMeasurement, type Measurement, measureUpdate, metricModel } from './session-metrics.js'

/** Settles the promise of a running turn. Drivers may add fields. */
export interface SessionTurn {
  resolve(result: PromptResult): void
  reject(error: unknown): void
}

/** The answer to a message for a turn that has ended, or that the user has stopped. */
export const NO_RUNNING_TURN: SteerResult = { outcome: 'promptRequired', reason: 'noRunningTurn' }
export const startCancelled = () => new Error('세션 시작이 취소됐어요 (Connection closed)')
export const errorWithCode = (message: string, code: string) => Object.assign(new Error(message), { code })

/**
 * The base of all drivers: state, turn, question cards and measurements. A session runs one turn at a time and is never
 * restarted; its owner disposes it and creates a new one.
 */
export class AgentSessionBase<Options extends AgentSessionOptions = AgentSessionOptions> {
  readonly opts: Options & { vendor: string }

  /** The agent's own id of this session, once known. */
  sessionId: string | null = null
  /** The executable that was chosen for the start, for agents with several. */
  executable: VendorBinary | null = null
  /** The agent has resumed the saved session. */
  resumed = false
  /** Why resuming failed. */
  resumeError: string | null = null
  initResult: SessionInit | null = null
  usedMcp = false
  /** The MCP servers that were passed to the agent. */
  usedMcpNames: string[] = []
  configOptions: ConfigOption[] = []
  /** Preferences that couldn't be applied at the start: config id to a Korean sentence. */
  optionErrors: Record<string, string> = {}
  steeringSupported = false
  /** A turn ends only when the agent has also answered what was sent into it. */
  answersBeforeTurnEnd = false
  supportsImagePrompt = false
  /** The owner may also set it later, when a conversation turns private while the session runs. */
  privateDiagnostics: boolean
  disposed = false
  exited: SessionExit | null = null
  modelFallback: { from: string | null; to: string } | null = null

  turn: SessionTurn | null = null
  turnHasTools = false
  turnHasOutput = false
  userCancelled = false
  /** The last error that the agent reported during the running turn. */
  lastError: Error | null = null
  prompted = false
  /** After a turn, commands went on that would end with the agent. */
  leftCommands = false
  emptyTurnRetry: boolean

  /** The texts of the running turn. Drivers add the agent's words through it. */
  protected readonly answer = createAnswerText()
  /** Aborting one closes its question or plan card. */
  readonly asks = new Set<AbortController>()
  #userHasLeft = false
  #isDelayed = false
  startMetrics: Measurement | undefined
  promptMetrics: Measurement | undefined
  /** Secrets that the driver has created. They are masked like those in the options. */
  protected readonly ownSecrets: string[] = []
  readonly #failedCallbacks = new Set<string>()

  constructor(options: Options) {
    this.opts = { ...options, vendor: options.vendor || 'claude' }
    this.privateDiagnostics = options.privateDiagnostics === true
    this.emptyTurnRetry = options.emptyTurnRetry === true
  }

  // Called by the owner of a session.

  async start(): Promise<SessionInit> {
    return this.measure('start', async () => {
      this.initResult = await this.prepareSession()
      return this.initResult
    })
  }

  async prompt(input: string | PromptBlock[]): Promise<PromptResult> {
    // Refused before any change: the fields below belong to the running turn.
    if (this.turn) throw new Error('이미 답하는 중이에요.')
    this.prompted = true
    const stopTracking = childProcesses.trackDescendants()
    return this.measure('prompt', async () => {
      const result = await this.#runOnce(input)
      if (!this.emptyTurnRetry || !this.#turnWasEmpty()) return result
      // There was no output and no tool call, so repeating the turn has no second effect.
      const second = await this.#runOnce(input)
      if (this.#turnWasEmpty()) throw errorWithCode('에이전트가 빈 응답을 반환했어요.', 'empty_response')
      return second
    }).finally(stopTracking)
  }

  async #runOnce(input: string | PromptBlock[]) {
    this.turnHasTools = false
    this.turnHasOutput = false
    this.userCancelled = false
    this.answer.interrupt()
    try {
      return await this.runTurn(input)
    } finally {
      this.#isDelayed = false
      this.answer.settle()
    }
  }

  #turnWasEmpty() {
    return !this.userCancelled && !this.turnHasTools && !this.turnHasOutput
  }

  /**
   * Asks the user, without a time limit. Resolves with null when there is no answer or the card was closed. Never
   * rejects.
   */
  async askUser(request: AskRequest, { signal }: { signal?: AbortSignal } = {}): Promise<AskResponse | null> {
    if (!this.opts.askUser || this.disposed || this.#userHasLeft || signal?.aborted) return null
    const card = new AbortController()
    const close = () => card.abort()
    signal?.addEventListener('abort', close, { once: true })
    this.asks.add(card)
    const closed = new Promise<null>((resolve) => {
      card.signal.addEventListener('abort', () => resolve(null), { once: true })
    })
    // Deferred, so that the step that raised the question ends before the card opens.
    const answered = Promise.resolve()
      .then(() => this.opts.askUser?.(request, { signal: card.signal }))
      .catch((error) => this.#dropped('askUser', error))
    try {
      const answer = await Promise.race([closed, answered])
      return card.signal.aborted ? null : answer || null
    } finally {
      this.asks.delete(card)
      signal?.removeEventListener('abort', close)
    }
  }

  // Implemented by each driver.

  protected async prepareSession(): Promise<SessionInit> {
    throw new Error(`알 수 없는 벤더: ${this.opts.vendor}`)
  }

  protected async runTurn(_input: string | PromptBlock[]): Promise<PromptResult> {
    throw new Error('에이전트 세션이 없어요.')
  }

  /** Adds a text to the running turn. Never starts a turn. */
  async steer(_text: string): Promise<SteerResult> {
    throw new Error('에이전트 세션이 없어요.')
  }

  /** Drivers call `markCancelled` before they ask the agent to stop. */
  async cancel(): Promise<void> {
    this.markCancelled()
  }

  async setConfigOption(_id: string, _value: string): Promise<ConfigOption[]> {
    throw new Error('모르는 설정이에요.')
  }

  async figmaStatus(): Promise<FigmaStatus> {
    return 'unsupported'
  }

  async startFigmaLogin(): Promise<FigmaLogin> {
    throw new FigmaLoginRefusal('이 엔진에서는 피그마 연결을 지원하지 않아요.')
  }

  /** Drivers call `markDisposed` before they end the child. May be called twice; never fails. */
  dispose(): void {
    this.markDisposed()
  }

  // Called by the drivers.

  /** Creates the turn record. `finishTurn` settles the promise. */
  protected beginTurn(model: unknown): Promise<PromptResult> {
    if (this.turn) throw new Error('이미 답하는 중이에요.')
    this.noteModel(model)
    this.lastError = null
    const ended = new Promise<PromptResult>((resolve, reject) => {
      this.turn = { resolve, reject }
    })
    // The turn may fail while its driver still awaits something else.
    ended.catch(() => {})
    return ended
  }

  /** Settles the running turn, once. Its cards are closed first. */
  finishTurn(error?: unknown, result?: PromptResult) {
    this.cancelAsks()
    const { turn } = this
    if (!turn) return
    // Cleared before the promise settles, so that no event of this turn reaches the next one.
    this.turn = null
    this.lastError = null
    // Claude and Codex report an answer that was cut off as a failure.
    const cutOffBy = error && this.turnHasOutput ? stopReasonOf(error) : null
    if (error && !cutOffBy) turn.reject(error)
    else turn.resolve(result ?? { stopReason: cutOffBy ?? 'end_turn' })
  }

  emitUpdate(update: AgentUpdate) {
    this.deliver({ sessionId: this.sessionId, update })
  }

  /** Shows why the agent waits before it sends its request again. */
  reportDelay(delay: Delay) {
    if (this.userCancelled) return
    this.answer.breakOff()
    this.#isDelayed = true
    this.emitUpdate({ sessionUpdate: 'turn_delay', text: describeDelay(delay) })
  }

  /** The model works again. Its first words may take minutes, so the line above must not wait for them. */
  endDelay() {
    if (!this.#isDelayed) return
    this.#isDelayed = false
    // OpenCode may report a delay sooner than the words before it.
    this.answer.breakOff()
    this.emitUpdate({ sessionUpdate: 'turn_delay', text: '' })
  }

  /** Forwards a complete record, for agents that already use this format. */
  protected deliver(record: SessionUpdate) {
    if (this.disposed) return
    const retracted = this.answer.replacedBy(record.update)
    if (retracted) this.notify('onUpdate', { ...record, update: retracted })
    if (record.update.sessionUpdate === 'tool_call') this.answer.interrupt()
    this.trackUpdateMetrics(record.update)
    this.notify('onUpdate', record)
  }

  emitConfigOptions(options: ConfigOption[]) {
    this.configOptions = Array.isArray(options) ? options : []
    this.notify('onConfigOptions', this.configOptions)
  }

  /**
   * Resolves with true if the session's policy allows the tool call. Anything but a clear approval counts as a refusal.
   */
  async requestPermission(toolCall: PendingToolCall): Promise<boolean> {
    try {
      const options = PERMISSION_OPTIONS.map((option) => ({ ...option }))
      const answer = await this.opts.decidePermission({ sessionId: this.sessionId, toolCall, options })
      return answer === PERMISSION_OPTIONS[0]!.optionId
    } catch (error) {
      this.#dropped('decidePermission', error)
      return false
    }
  }

  cancelAsks() {
    for (const card of [...this.asks]) card.abort()
  }

  /** The running turn goes on, but whoever is at the computer now must not answer its cards. */
  userLeft() {
    this.#userHasLeft = true
    this.cancelAsks()
  }

  markCancelled() {
    this.cancelAsks()
    this.answer.settle()
    this.userCancelled = true
    for (const running of [this.startMetrics, this.promptMetrics]) if (running) running.record.status = 'cancelled'
  }

  markDisposed() {
    this.cancelAsks()
    for (const running of [this.startMetrics, this.promptMetrics]) {
      if (running && running.record.status !== 'cancelled') running.record.status = 'disposed'
    }
    this.disposed = true
  }

  markExited(code: number | null, signal: string | null) {
    if (this.exited) return
    this.exited = { code, signal, expected: this.disposed }
    this.notify('onExit', this.exited)
  }

  /** Masks the keys that the agent was given: its texts may quote them, above all its errors. */
  protected scrub(text: string): string {
    return scrubSecrets(text, [...secretsOf(this.opts), ...this.ownSecrets])
  }

  /** Creates the log for a child's error output: masked, and silent while the session is private. */
  protected createErrorLog(tag: string): MaskedLog {
    return createMaskedLog(
      (text) => {
        if (!this.privateDiagnostics) console.error(tag, text)
      },
      [...secretsOf(this.opts), ...this.ownSecrets],
    )
  }

  /** Logs a failure that doesn't end the session. A private session logs only the kind of failure. */
  protected warn(what: string, privately: string, error: unknown): null {
    const reason = messageOf(error)
    console.warn(`${what}:`, this.privateDiagnostics ? privately : this.scrub(reason))
    return null
  }

  protected logErrorOutput(output: Readable | null, tag: string) {
    const log = this.createErrorLog(tag)
    output?.on('data', (chunk) => log.push(chunk))
    output?.once('close', () => log.end())
  }

  /** Calls one of the owner's callbacks. An exception in it must not interrupt the agent's stream. */
  protected notify<Name extends 'onUpdate' | 'onConfigOptions' | 'onExit' | 'onFallback' | 'onDiagnostic' | 'onNotice'>(
    name: Name,
    value: Parameters<NonNullable<AgentSessionOptions[Name]>>[0],
  ) {
    try {
      ;(this.opts[name] as ((value: unknown) => void) | undefined)?.(value)
    } catch (error) {
      this.#dropped(name, error)
    }
  }

  /** Logs one line for each failing callback, not one for each chunk of an answer. */
  #dropped(name: string, error: unknown) {
    if (this.#failedCallbacks.has(name)) return null
    this.#failedCallbacks.add(name)
    const reason = error instanceof Error ? error.name : typeof error
    console.error(`[agent-session] ${name} failed: ${reason}`)
    return null
  }

  // Measurements.

  /** Measures a step and passes the record to the owner before the promise settles. */
  async measure<Outcome>(stage: AgentMetricsRecord['stage'], action: () => Promise<Outcome>): Promise<Outcome> {
    const slot = stage === 'start' ? 'startMetrics' : 'promptMetrics'
    const measurement = beginMeasurement(stage, this)
    this[slot] = measurement
    const { record } = measurement
    try {
      const outcome = await action()
      if (record.status === 'error') {
        const { stopReason } = (outcome ?? {}) as Partial<PromptResult>
        record.status = stopReason === 'cancelled' ? 'cancelled' : 'success'
      }
      return outcome
    } catch (error) {
      if (error instanceof Error) {
        // The message of a DOMException has only a getter.
        Object.defineProperty(error, 'message', {
          value: this.scrub(error.message),
          configurable: true,
          writable: true,
        })
        error.stack &&= this.scrub(error.stack)
      }
      throw error
    } finally {
      endMeasurement(measurement, this)
      if (this[slot] === measurement) this[slot] = undefined
      this.#reportMetrics(record)
    }
  }

  #reportMetrics(record: AgentMetricsRecord) {
    const dropped = (error: unknown) => this.#dropped('onMetrics', error)
    try {
      Promise.resolve(this.opts.onMetrics?.(record)).catch(dropped)
    } catch (error) {
      dropped(error)
    }
  }

  /** Records that the turn has had output or a tool call, even if the update itself isn't shown. */
  protected noteActivity({ sessionUpdate }: AgentUpdate) {
    if (sessionUpdate === 'tool_call' || sessionUpdate === 'tool_call_update') this.turnHasTools = true
    else if (sessionUpdate === 'agent_message_chunk') this.turnHasOutput = true
  }

  trackUpdateMetrics(update: AgentUpdate) {
    this.noteActivity(update)
    if (this.promptMetrics) measureUpdate(this.promptMetrics, update)
  }

  /** Records that the prompt was sent to this model. */
  protected noteModel(model: unknown) {
    this.promptMetrics?.record.attemptedModels.push(metricModel(model))
  }
}

/** Returns the keys that this session uses: those of its accounts and servers. */
function secretsOf({ env = {}, mcpServers, sessionMeta }: AgentSessionOptions): string[] {
  const keys = Object.entries(env).filter(([name]) => /KEY|TOKEN|SECRET|PASSWORD/i.test(name))
  const headers = [
    ...mcpServers.flatMap((server) => ('url' in server ? server.headers.map(({ value }) => value) : [])),
    ...Object.values(sessionMeta?.claudeCode.options.mcpServers ?? {}).flatMap((server) =>
      'url' in server ? Object.values(server.headers ?? {}) : [],
    ),
  ]
  const values = [...keys.map(([, value]) => value), ...headers.map((value) => value.replace(/^Bearer /i, ''))]
  return values.filter((value) => value.length >= 8)
}

export function attachExitHandler(session: Pick<AgentSessionBase, 'markExited'>, child: Pick<ChildProcess, 'once'>) {
  child.once('exit', (code, signal) => session.markExited(code, signal))
}
