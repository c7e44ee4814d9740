import { createRequire } from 'node:module'
import { AgentSessionBase, errorWithCode, NO_RUNNING_TURN, startCancelled } from '../../sessions/agent-session.js'
import type { AgentSessionOptions, FigmaLogin, FigmaStatus, SessionInit } from '../../sessions/agent-session-options.js'
import { buildAgentEnv, type Environment } from '../../sessions/child-environment.js'
import { findVendorBinary } from '../../sessions/executables/vendor-binary.js'
import { NATIVE_CAPABILITIES } from '../../sessions/permissions.js'
import { RESUME_FAILED } from '../../sessions/resume-context.js'
import { applyPreferredOptions, pickKnownCodexModel } from '../../sessions/session-options.js'
import type { VendorBinary } from '../../shared/diagnosis.js'
import { messageOf } from '../../shared/message-of.js'
import type { AskQuestion, ConfigOption, PromptBlock, PromptResult, SteerResult } from '../../shared/sessions.js'
import { type CodexRpcChannel, openConnection, spawnCodexRpc } from './codex-rpc.js'
import { createFigmaConnector, readConfiguredServers } from './figma-connector.js'
import { createModelSettings, listModels } from './model-settings.js'
import { toCodexInput } from './prompt-input.js'
import type { AccountAnswer, CodexModelRecord, NotificationFields, ThreadAnswer, TurnRecord } from './protocol.js'
import { toLaterQuestions, writeReply } from './questions.js'
import { createServerRequests } from './server-requests.js'
import { createSubagentTracker, isSubagentItem, reduceSubagentItem } from './subagents.js'
import { buildThreadConfig } from './thread-config.js'
import { createToolChecks } from './tool-checks.js'
import { delayOf, describeTurnError, loginNeeded } from './turn-errors.js'
import { type CodexTurn, createTurnLock, TURN_START_TIMEOUT_MS } from './turn-lock.js'
import { createTurnUpdates } from './turn-updates.js'

export interface CodexSessionOptions extends AgentSessionOptions {
  spawnRpc?: typeof spawnCodexRpc
  /** Skips the search for an executable. */
  binary?: VendorBinary
  /** How long events are held for a turn whose id isn't known yet. */
  subagentBufferTimeoutMs?: number
  /** How long a request of the server waits for that id. */
  turnRequestWaitMs?: number
  elicitationTimeoutMs?: number
  stopTimeoutMs?: number
}

const LOG_TAG = '[codex-app-server]'
const INTERRUPT_TIMEOUT_MS = 5_000
/** After this, a turn whose stop Codex doesn't confirm ends all the same. */
const STOP_TIMEOUT_MS = 10_000

/** The server has no error code for this refusal. */
const isWithoutTurn = (error: unknown) => /no active turn/i.test(messageOf(error))
const appVersion = (): string => createRequire(import.meta.url)('../../../package.json').version

/** Codex, through its app server: one process and one conversation ("thread") for each session. */
export class CodexAppServerSession extends AgentSessionBase<CodexSessionOptions> {
  /** Also used to read the usage of the same account. */
  rpc: CodexRpcChannel | null = null

  #settings = createModelSettings()
  #stopTimer: NodeJS.Timeout | undefined
  #close = () => {}
  readonly #closed = new Promise<null>((resolve) => {
    this.#close = () => resolve(null)
  })

  readonly #figma = createFigmaConnector(() => this.rpc, this.opts.cwd)
  readonly #updates = createTurnUpdates((update) => this.emitUpdate(update), this.answer)
  readonly #subagents = createSubagentTracker((update) => this.emitUpdate(update))
  readonly #turns = createTurnLock(
    {
      threadId: () => this.sessionId,
      isSubagentTurn: this.#subagents.isWorking,
      interrupt: (turnId) => void this.#interrupt({ turnId }).catch(() => {}),
      replay: ({ method, params }) => this.#onNotification(method, params),
    },
    { holdMs: this.opts.subagentBufferTimeoutMs, waitMs: this.opts.turnRequestWaitMs },
  )
  readonly #checks = createToolChecks(this.opts, (toolCall) => this.requestPermission(toolCall))
  readonly #answerServer = createServerRequests(
    {
      threadId: () => this.sessionId,
      requestPermission: (toolCall) => this.requestPermission(toolCall),
      askUser: (request) => this.askUser(request),
      allowsTool: this.#checks.allowsTool,
      requestElicitation: this.opts.requestElicitation,
      changesOf: this.#checks.changesOf,
      notice: (text) => this.notify('onNotice', text),
    },
    this.#turns,
    { elicitationTimeoutMs: this.opts.elicitationTimeoutMs },
  )

  // Start.

  protected override async prepareSession(): Promise<SessionInit> {
    const env = buildAgentEnv('codex', this.opts.env)
    const rpc = await this.#connect(env)
    await this.#step(openConnection(rpc, appVersion()))
    const [{ account = null, requiresOpenaiAuth }, configured] = await Promise.all([
      this.#step(rpc.request<AccountAnswer>('account/read')),
      // Servers that can't be read count as not configured.
      this.#step(readConfiguredServers(rpc, this.opts.cwd).catch(() => [])),
    ])
    if (!account && requiresOpenaiAuth !== false) throw loginNeeded()

    const modelErrors: Record<string, string> = {}
    const [thread, models] = await Promise.all([
      this.#openThread(rpc, new Set(configured.map(({ name }) => name)), env.CODEX_CONFIG),
      this.#step(
        listModels(rpc).catch((error): CodexModelRecord[] => {
          modelErrors.model = `모델 목록을 불러오지 못했어요: ${messageOf(error)}`
          return []
        }),
      ),
    ])
    this.sessionId = thread.thread.id
    this.#settings = createModelSettings(models, thread)
    this.configOptions = this.#settings.options()
    this.steeringSupported = true
    this.answersBeforeTurnEnd = true
    this.supportsImagePrompt = true
    this.optionErrors = { ...modelErrors, ...(await applyPreferredOptions(this, this.opts.options)) }
    await this.#replaceUnknownModel()
    return { protocolVersion: 'codex-app-server', agentCapabilities: NATIVE_CAPABILITIES, account }
  }

  /** Awaits a step of the start. Rejects when the session is closed meanwhile, whatever the step's result. */
  async #step<Answer>(step: Promise<Answer>): Promise<Answer> {
    const taken = step.then(
      (answer) => ({ answer }),
      (error: unknown) => ({ error }),
    )
    // Doesn't wait for the process to exit, which takes time.
    const outcome = await Promise.race([taken, this.#closed])
    if (!outcome || this.disposed) throw startCancelled()
    if ('error' in outcome) throw outcome.error
    return outcome.answer
  }

  async #connect(env: Environment): Promise<CodexRpcChannel> {
    const search = { env: { ...process.env, ...this.opts.env }, checkEnv: env }
    this.executable = this.opts.binary ?? (await this.#step(findVendorBinary('codex', search)))
    const { executable } = this
    if (!executable.ok) {
      throw errorWithCode('Codex 실행 파일을 찾지 못했어요. 앱을 다시 설치하거나 Codex CLI 를 설치해 주세요.', 'ENOENT')
    }
    if (this.disposed) throw startCancelled()
    const rpc = (this.opts.spawnRpc ?? spawnCodexRpc)({
      command: executable.command,
      args: [...executable.args, 'app-server'],
      cwd: this.opts.cwd,
      env,
      onNotification: (method, params) => this.#onNotification(method, params),
      onRequest: (method, params) => this.#answerServer(method, params),
      onExit: (code, signal) => {
        this.finishTurn(new Error('Codex 프로세스가 종료됐어요 (Connection closed)'))
        this.markExited(code, signal)
      },
    })
    this.rpc = rpc
    this.logErrorOutput(rpc.child.stderr, LOG_TAG)
    return rpc
  }

  /** Resumes the saved conversation, or starts a new one. */
  async #openThread(rpc: CodexRpcChannel, configured: ReadonlySet<string>, extra?: string): Promise<ThreadAnswer> {
    const { cwd, sandbox, mustAsk, mcpServers, askUser, resume, isForShop } = this.opts
    // By itself, Codex asks only to leave its sandbox.
    const approvalPolicy = this.opts.approvalPolicy ?? (mustAsk && 'untrusted')
    const asksUser = askUser !== undefined
    const reportsTools = mustAsk !== undefined
    const settings = { cwd, sandbox, approvalPolicy, mcpServers, configured, extra, asksUser, reportsTools, isForShop }
    const { config, usedMcpNames } = buildThreadConfig(settings)
    this.usedMcpNames = usedMcpNames
    this.usedMcp = usedMcpNames.length > 0
    const thread = { cwd, config, ...(sandbox && { sandbox }), ...(approvalPolicy && { approvalPolicy }) }

    if (resume?.sessionId) {
      const saved = { threadId: resume.sessionId, excludeTurns: true, ...thread }
      const answer = await this.#step(
        rpc
          .request<ThreadAnswer>('thread/resume', saved)
          .catch((error) => (this.disposed ? null : this.warn(`${LOG_TAG} 복원 실패`, '세션 복원 오류', error))),
      )
      this.resumed = answer !== null
      if (answer) return answer
      this.resumeError = RESUME_FAILED
    }
    return this.#step(rpc.request<ThreadAnswer>('thread/start', thread))
  }

  /** Changes to a known model: turns on a model that this version of Codex doesn't know fail on the server. */
  async #replaceUnknownModel() {
    const from = this.#settings.model
    const to = pickKnownCodexModel(this.configOptions)
    if (!to) return
    await this.setConfigOption('model', to)
    this.modelFallback = { from, to }
  }

  // Notifications from the server.

  #onNotification(method: string, params: NotificationFields) {
    if (this.disposed) return
    // This one has no thread id.
    if (method === 'mcpServer/oauthLogin/completed') return this.#figma.loginCompleted(params.name, params.success)
    const { threadId, turn, item } = params
    if (!this.sessionId) return
    if (method === 'item/started') this.#checks.started(item)
    if (threadId !== this.sessionId) {
      if (method === 'turn/completed') this.#subagents.conversationEnded(threadId, turn?.status)
      if (method !== 'turn/started') return
      this.#subagents.conversationBegan(threadId, turn?.id)
      if (this.userCancelled) this.#stopSubagents()
      return
    }
    if (method === 'turn/started') return this.#turns.started(turn?.id)
    if (method === 'turn/completed') return this.#onTurnCompleted(turn)
    if (isSubagentItem(item)) return this.#onSubagentItem(method, params)
    if (method !== 'error' && !this.#updates.knows(method)) return
    if (!this.#turns.admits(method, params)) return
    if (method !== 'error') {
      this.endDelay()
      this.#updates.handle(method, params)
    } else if (params.willRetry === true) this.reportDelay(delayOf(params.error))
    else this.lastError = describeTurnError(params.error, 'Codex 오류')
    if (method === 'item/completed' && item?.type === 'agentMessage' && item.questions?.length) {
      void this.#askDuringTurn(toLaterQuestions(item.questions))
    }
  }

  /** Sends the answer into the running turn. After its end the questions stay in the chat, where the user can reply. */
  async #askDuringTurn(questions: AskQuestion[]) {
    const turn = this.#turns.current
    const reply = writeReply(questions, await this.askUser({ kind: 'question', questions, agentGoesOn: true }))
    if (!reply || turn !== this.#turns.current) return
    await this.steer(reply).catch((error) => this.warn(`${LOG_TAG} 답 전달 실패`, '답 전달 오류', error))
  }

  #onSubagentItem(method: string, params: NotificationFields) {
    const { item, turnId, startedAtMs, completedAtMs } = params
    if (!isSubagentItem(item) || typeof turnId !== 'string') return
    // While the running turn's id is unknown, this may be a late event of an earlier turn or the first of this one.
    const reduced = { ...params, item: { id: item.id, ...reduceSubagentItem(item) } as typeof item }
    const late = !this.#turns.admits(method, reduced)
    // Starting a subagent counts as a tool call: such a turn is never repeated.
    if (!late) this.turnHasTools = true
    this.#subagents.report(item, { time: completedAtMs ?? startedAtMs, turnId, late })
  }

  #onTurnCompleted(turn: TurnRecord | undefined) {
    if (!turn || !this.#turns.completed(turn)) return
    const { id, status, error } = turn
    this.#subagents.turnCompleted(String(id))
    if (status === 'failed') {
      this.finishTurn(this.lastError ?? describeTurnError(error))
    } else {
      this.finishTurn(null, { stopReason: status === 'interrupted' || this.userCancelled ? 'cancelled' : 'end_turn' })
    }
  }

  // Turns.

  protected override async runTurn(input: string | PromptBlock[]): Promise<PromptResult> {
    const { rpc } = this
    if (!rpc || this.disposed) throw new Error('에이전트 세션이 없어요 (Connection closed)')
    const ended = this.beginTurn(this.#settings.model)
    const turn = this.#turns.begin()
    this.#updates.begin()
    this.#checks.begin()
    this.#subagents.turnBegan()
    // Not awaited: a turn can end before the server has responded.
    void this.#startTurn(rpc, turn, input)
    return ended
  }

  async #startTurn(rpc: CodexRpcChannel, turn: CodexTurn, input: string | PromptBlock[]) {
    const request = { threadId: this.sessionId, input: toCodexInput(input), ...this.#settings.forTurn() }
    try {
      await rpc.request<{ turn?: TurnRecord }>('turn/start', request, {
        timeoutMs: TURN_START_TIMEOUT_MS,
        onAnswer: (answer) => this.#lockTurn(turn, answer?.turn?.id),
      })
    } catch (error) {
      this.#turns.abandon()
      if (this.#turns.current === turn) this.finishTurn(error)
    }
  }

  #lockTurn(turn: CodexTurn, id: unknown) {
    if (typeof id !== 'string' || id === '') {
      if (this.#turns.current === turn) this.finishTurn(new Error('Codex 가 턴을 시작하지 못했어요.'))
      return
    }
    const end = this.#turns.lock(turn, id)
    if (end === 'overflowed') {
      const reason = '에이전트 시작 응답이 늦거나 출력이 너무 많아 작업을 중단했어요. 다시 시도해 주세요.'
      this.finishTurn(new Error(reason))
    } else if (end) {
      this.#onTurnCompleted(end)
    } else if (this.#turns.current === turn && turn.over.signal.aborted) {
      void this.#stopOnServer({ turnId: id })
    }
  }

  override finishTurn(error?: unknown, result?: PromptResult) {
    clearTimeout(this.#stopTimer)
    this.#stopTimer = undefined
    if (this.turn && this.userCancelled) {
      const threadId = this.sessionId!
      for (const processId of new Set(this.#updates.runningCommands())) {
        // An approved command has no process id, and can only be ended together with all others.
        if (processId) this.#endCommands('terminate', { threadId, processId })
        else this.#endCommands('clean', { threadId })
      }
    }
    this.leftCommands ||= this.#updates.runningCommands().length > 0
    this.#turns.end(error ? '연결 또는 턴 오류로 확인 요청이 취소됐어요.' : '턴이 끝나 확인 요청이 취소됐어요.')
    super.finishTurn(error, result)
  }

  /** Codex stops only the turn. A running command would continue. */
  #endCommands(how: 'terminate' | 'clean', which: { threadId: string; processId?: string }) {
    this.rpc
      ?.request(`thread/backgroundTerminals/${how}`, which)
      .catch((error) => this.warn(`${LOG_TAG} 명령 중단 실패`, '중단 오류', error))
  }

  override async steer(text: string): Promise<SteerResult> {
    const { rpc, sessionId: threadId } = this
    if (!rpc || !threadId) throw new Error('에이전트 세션이 없어요.')
    const turn = this.#turns.current
    await turn?.overOrLocked
    // A stopped turn accepts no more messages.
    if (!turn?.id || turn.over.signal.aborted) return NO_RUNNING_TURN
    try {
      await rpc.request('turn/steer', { threadId, expectedTurnId: turn.id, input: toCodexInput(text) })
      return { outcome: 'steered' }
    } catch (error) {
      if (isWithoutTurn(error)) return NO_RUNNING_TURN
      throw error
    }
  }

  override async cancel(): Promise<void> {
    this.markCancelled()
    this.#turns.stop('사용자가 실행을 중지해 확인 요청이 취소됐어요.')
    const turn = this.#turns.current
    if (!turn) return
    // Counted from the first stop: a second click must not extend the wait.
    this.#stopTimer ??= setTimeout(() => {
      if (turn.id === null) this.#turns.abandon()
      this.finishTurn(null, { stopReason: 'cancelled' })
    }, this.opts.stopTimeoutMs ?? STOP_TIMEOUT_MS).unref()
    this.#stopSubagents()
    // Without an id yet, the stop is sent as soon as it is known.
    if (turn.id) await this.#stopOnServer({ turnId: turn.id })
  }

  /** Subagents would continue, and run commands, after the turn that started them. */
  #stopSubagents() {
    for (const turn of this.#subagents.takeWorking()) {
      void this.#stopOnServer(turn).then(() => this.#endCommands('clean', { threadId: turn.threadId }))
    }
  }

  async #stopOnServer(turn: { threadId?: string; turnId: string }) {
    await this.#interrupt(turn).catch((error) => {
      // The turn has ended by itself, or hasn't begun: then the stop is repeated when it does.
      if (!isWithoutTurn(error)) this.warn(`${LOG_TAG} interrupt 실패`, '중단 오류', error)
    })
  }

  async #interrupt(turn: { threadId?: string; turnId: string }): Promise<void> {
    const request = { threadId: this.sessionId, ...turn }
    await this.rpc?.request('turn/interrupt', request, { timeoutMs: INTERRUPT_TIMEOUT_MS })
  }

  // Settings and connections.

  override async setConfigOption(id: string, value: string): Promise<ConfigOption[]> {
    this.#settings.set(id, value)
    this.emitConfigOptions(this.#settings.options())
    return this.configOptions
  }

  override figmaStatus(): Promise<FigmaStatus> {
    return this.#figma.status()
  }

  override startFigmaLogin(): Promise<FigmaLogin> {
    return this.#figma.startLogin()
  }

  override dispose(): void {
    this.#figma.dispose()
    this.markDisposed()
    this.#close()
    const { rpc } = this
    this.rpc = null
    this.finishTurn(new Error('세션을 닫았어요 (Connection closed)'))
    rpc?.close()
  }
}
