import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { ClientConnection } from '@agentclientprotocol/sdk'
import { childProcesses } from '../../base/child-processes.js'
import { AgentSessionBase, attachExitHandler } from '../../sessions/agent-session.js'
import type { AgentSessionOptions, FigmaLogin, FigmaStatus, SessionInit } from '../../sessions/agent-session-options.js'
import { chooseSessionStart, RESUME_FAILED } from '../../sessions/resume-context.js'
import { applyPreferredOptions, pickModelOption } from '../../sessions/session-options.js'
import type {
  AgentCapabilities,
  ConfigOption,
  PermissionRequest,
  PromptBlock,
  PromptResult,
  SessionUpdate,
  SteerResult,
} from '../../shared/sessions.js'
import { createFigmaConnector } from '../opencode/figma-connector.js'
import type { LocalService } from '../opencode/local-service.js'
import { removeOrphanedLocks } from '../opencode/orphaned-locks.js'
import { askingRules, reviewRules, setSessionRules } from '../opencode/session-rules.js'
import { planOfTodos } from '../opencode/todo-plan.js'
import { watchTurn } from '../opencode/turn-watcher.js'
import type { QuorlixLaunch } from '../quorlix/engine-launch.js'
import { type AttemptLimits, boundAttempt, promptWithFallback } from '../quorlix/free-turn.js'
import {
  ENGINE_MODELS,
  MODEL,
  MODEL_NAMES,
  MODELS,
  modelIdOf,
  modelValue,
  publicOptions,
} from '../quorlix/quorlix-engine.js'
import { connectToAgent } from './agent-connection.js'
import { prepareAgentLaunch } from './agent-launch.js'

export const STEER_METHOD = '_session/steering'

export interface AcpSessionOptions extends AgentSessionOptions {
  /** Stands in for the built-in engine and for the question whether this computer can run it. */
  engine?: { supported: boolean; path: string }
  limits?: Partial<typeof LIMITS>
}

const LIMITS: AttemptLimits & { stopMs: number } = {
  /** A stop that the agent doesn't confirm ends the turn all the same. */
  stopMs: 10_000,
  attemptMs: 90_000,
  settleMs: 5_000,
}

interface AcpInit extends SessionInit {
  _meta?: { steering?: { supported?: unknown } } | null
}
interface WithOptions {
  configOptions?: ConfigOption[] | null
}

const CANCELLED: PromptResult = { stopReason: 'cancelled' }
const requestCancelled = () => new Error('요청이 취소됐어요.')

/** OpenCode and the free engine, over the Agent Client Protocol. */
export class AcpAgentSession extends AgentSessionBase<AcpSessionOptions> {
  #child: ChildProcess | null = null
  #connection: ClientConnection | null = null
  #service: LocalService | null = null
  /** The answer broke off, and the agent has it written again. */
  #isRetrying = false
  #figma: ReturnType<typeof createFigmaConnector> | null = null
  /** The agent plays a saved conversation back while it loads it; the chat shows it already. */
  #replaying = false
  /** Fires when the user stops the running prompt. */
  #stop = new AbortController()
  /** A stopped prompt that the agent still works on. */
  #leftOver: Promise<void> | null = null
  readonly #limits = { ...LIMITS, ...this.opts.limits }

  /** Set for the free engine only, whose rules hang on it. */
  #quorlixLaunch: QuorlixLaunch | null = null
  /** The running turn is answered by the hidden model. */
  #fallbackActive = false
  /** The free engine's updates are looked up one after the other; this ends with the last one. */
  #updateQueue: Promise<void> = Promise.resolve()

  // Start.

  protected override async prepareSession(): Promise<SessionInit> {
    const { launch, service, quorlix } = await prepareAgentLaunch(this.opts, this.opts.engine)
    if (this.disposed) throw new Error('세션 시작이 취소됐어요.')
    this.#quorlixLaunch = quorlix
    this.#service = service
    this.ownSecrets.push(service.password)
    const { vendor, cwd, mcpServers } = this.opts
    const child = childProcesses.start(launch.command, launch.args, { cwd, env: launch.env, stdio: 'pipe' })
    this.#child = child
    if (launch.quiet) child.stderr?.resume()
    else this.logErrorOutput(child.stderr, `[${vendor}-acp]`)
    attachExitHandler(this, child)
    // The last session's process may end before or after this one has started.
    void removeOrphanedLocks(launch.env)
    child.once('exit', () => void removeOrphanedLocks(launch.env))
    if (vendor === 'opencode') this.#figma = createFigmaConnector(launch, cwd)

    const { connection, protocolVersion } = await connectToAgent(child, {
      onUpdate: (record) => this.#receiveUpdate(record),
      decidePermission: (request) => this.#decidePermission(request),
    })
    this.#connection = connection
    if (this.disposed) connection.close()
    const init = await this.#request<AcpInit>('initialize', { protocolVersion, clientCapabilities: {} })
    const { agentCapabilities, _meta: meta } = init
    this.steeringSupported = Boolean(meta?.steering?.supported)
    this.supportsImagePrompt = Boolean(agentCapabilities?.promptCapabilities?.image)

    const takesHttp = agentCapabilities?.mcpCapabilities?.http
    const servers = (mcpServers ?? []).filter(({ type }) => takesHttp || type !== 'http')
    this.usedMcp = servers.length > 0
    this.usedMcpNames = servers.map(({ name }) => name)
    const options = await this.#openSession(agentCapabilities, { cwd, mcpServers: servers })
    await this.#setRules(options?.find(({ category }) => category === 'mode')?.currentValue)
    this.configOptions = this.#shown(options ?? [])
    if (this.#quorlixLaunch) {
      const preferred = modelIdOf(this.opts.options?.model, MODELS)
      await this.setConfigOption('model', modelValue(preferred ?? MODEL))
    }
    this.optionErrors = await applyPreferredOptions(this, this.opts.options)
    return init
  }

  /** Takes over the saved session, or opens a new one. Resolves the agent's options. */
  async #openSession(capabilities: AgentCapabilities, session: { cwd: string; mcpServers: unknown[] }) {
    const { resume } = this.opts
    if (chooseSessionStart(capabilities, resume) === 'load') {
      const sessionId = resume!.sessionId!
      this.#replaying = true
      try {
        const loaded = await this.#request<WithOptions | null>('session/load', { sessionId, ...session })
        this.sessionId = sessionId
        this.resumed = true
        return loaded?.configOptions
      } catch (error) {
        this.warn(`[${this.opts.vendor}-acp] 복원 실패`, '세션 복원 오류', error)
        this.resumeError = RESUME_FAILED
      } finally {
        this.#replaying = false
      }
    } else if (resume?.sessionId) {
      this.resumeError = '이 에이전트는 세션 복원을 지원하지 않아요'
    }
    const opened = await this.#request<WithOptions & { sessionId: string }>('session/new', session)
    this.sessionId = opened.sessionId
    return opened.configOptions
  }

  /** Tightens the permissions of a review, or of a session in a project. */
  async #setRules(agentName: string | null | undefined) {
    const { vendor, cwd, reviewReadOnly, askBeforeChanges } = this.opts
    if (!reviewReadOnly && !askBeforeChanges) return
    try {
      await setSessionRules(this.#service!, { sessionId: this.sessionId!, cwd, agentName }, (own) =>
        reviewReadOnly ? reviewRules(own, this.usedMcpNames) : askingRules(own),
      )
    } catch (error) {
      if (this.disposed) throw error
      // A review still has the rules of its launch.
      this.warn(`[${vendor}-acp] 권한 규칙 설정 실패`, '권한 규칙 오류', error)
      if (askBeforeChanges) this.notify('onNotice', '이번 세션에서는 위험한 명령도 확인 카드 없이 실행될 수 있어요.')
    }
  }

  async #request<Answer>(method: string, params: object): Promise<Answer> {
    const connection = this.#connection
    if (!connection) throw new Error('에이전트 세션이 없어요 (Connection closed)')
    try {
      return await connection.agent.request<Answer>(method, params)
    } catch (error) {
      // Its output ends before its exit is heard. Whoever learns that the connection is lost finds the exit noted.
      if (connection.signal.aborted && !this.disposed && this.#child) await childProcesses.end(this.#child)
      throw error
    }
  }

  // What the agent sends.

  #receiveUpdate(record: SessionUpdate) {
    if (!record?.update || this.#isIgnoring) return
    // Noted on arrival: an answer that is still being looked up counts, too.
    this.noteActivity(record.update)
    const launch = this.#quorlixLaunch
    if (!launch) return this.#handOn(record)
    this.#updateQueue = this.#updateQueue.then(async () => {
      if (!this.#isIgnoring && (await launch.isPublicUpdate(record)) && !this.#isIgnoring) this.#handOn(record)
    })
  }

  get #isIgnoring() {
    return this.disposed || this.#replaying || this.#leftOver !== null
  }

  #handOn(record: SessionUpdate) {
    const { update } = record
    try {
      if (update.sessionUpdate === 'config_option_update' && Array.isArray(update.configOptions)) {
        if (this.#fallbackActive) return
        const configOptions = this.#shown(update.configOptions)
        this.emitConfigOptions(configOptions)
        return this.deliver({ ...record, update: { ...update, configOptions } })
      }
      if (update.sessionUpdate === 'agent_message_chunk' && this.#isRetrying) {
        this.#isRetrying = false
        const content = { ...update.content, text: `\n\n${update.content.text}` }
        return this.deliver({ ...record, update: { ...update, content } })
      }
      this.deliver(record)
      const plan = planOfTodos(update)
      if (plan) this.emitUpdate(plan)
    } catch (error) {
      // One that makes no sense must not stop those that follow.
      console.error(`[${this.opts.vendor}-acp] an update was dropped:`, (error as Error).name)
    }
  }

  /** A stop closes the request, and no answer that comes later counts. */
  async #decidePermission(request: PermissionRequest) {
    const { signal } = this.#stop
    if (signal.aborted || this.disposed) return null
    const stopped = new Promise<null>((resolve) => {
      signal.addEventListener('abort', () => resolve(null), { once: true })
    })
    return Promise.race([stopped, this.opts.decidePermission(request)])
  }

  // Settings.

  #shown(options: ConfigOption[]) {
    return this.#quorlixLaunch ? publicOptions(options) : options
  }

  override async setConfigOption(id: string, value: string): Promise<ConfigOption[]> {
    const launch = this.#quorlixLaunch
    const change = (configId: string, to: string) =>
      this.#request<WithOptions>('session/set_config_option', { sessionId: this.sessionId, configId, value: to })
    if (launch) {
      if (id !== 'model') throw new Error('추론 강도는 낮음으로 고정돼요.')
      if (!modelIdOf(value, this.#fallbackActive ? ENGINE_MODELS : MODELS)) {
        throw new Error('선택할 수 없는 모델이에요.')
      }
      await launch.checkFreeModel(value)
    }
    let { configOptions } = await change(id, value)
    const effort = launch && configOptions?.find((option) => option.id === 'effort')
    if (effort && effort.currentValue !== 'low' && effort.options.some((choice) => choice.value === 'low')) {
      configOptions = (await change('effort', 'low')).configOptions
    }
    if (Array.isArray(configOptions)) this.configOptions = this.#shown(configOptions)
    return this.configOptions
  }

  // Turns.

  protected override async runTurn(input: string | PromptBlock[]): Promise<PromptResult> {
    this.#stop = new AbortController()
    if (this.#leftOver) await this.#waitFor(this.#leftOver)
    const launch = this.#quorlixLaunch
    if (!launch) return this.#runPrompt(input, this.#model)

    const selected = this.#model ?? modelValue(MODEL)
    try {
      return await promptWithFallback({
        selected,
        attempt: async (model) => {
          if (this.userCancelled || this.disposed) throw requestCancelled()
          await launch.checkFreeModel(model)
          return this.#runFreePrompt(launch, input, model)
        },
        switchTo: async (model) => {
          this.#fallbackActive = true
          await this.setConfigOption('model', model)
        },
        isUntouched: () => !(this.disposed || this.userCancelled || this.turnHasTools || this.turnHasOutput),
        onFallback: () => {
          if (this.promptMetrics) this.promptMetrics.record.fallbackCount += 1
          this.notify('onFallback', MODEL_NAMES[MODEL]!)
        },
      })
    } catch (error) {
      this.#end()
      throw error
    } finally {
      await this.#leaveFallback(selected)
    }
  }

  get #model() {
    return pickModelOption(this.configOptions)?.currentValue ?? null
  }

  /** The next turn begins on the model that the user sees. */
  async #leaveFallback(selected: string) {
    const wasActive = this.#fallbackActive
    this.#fallbackActive = false
    if (!wasActive || this.disposed) return
    try {
      await this.setConfigOption('model', selected)
    } catch (error) {
      this.#end()
      throw error
    }
  }

  async #runFreePrompt(launch: QuorlixLaunch, input: string | PromptBlock[], model: string) {
    try {
      return await boundAttempt(
        this.#runPrompt(input, model),
        this.#limits,
        (signal) => launch.watchQuota(this.sessionId!, signal),
        () => this.#askToStop(),
        () => this.#end(),
      )
    } finally {
      // The turn ends when all of its answer has been handed on.
      let last: Promise<void>
      do {
        last = this.#updateQueue
        await last
      } while (last !== this.#updateQueue)
    }
  }

  async #runPrompt(input: string | PromptBlock[], model: string | null): Promise<PromptResult> {
    if (this.userCancelled || this.disposed) throw requestCancelled()
    this.noteModel(model)
    const prompt = typeof input === 'string' ? [{ type: 'text', text: input }] : input
    const answer = this.#request<PromptResult>('session/prompt', { sessionId: this.sessionId, prompt })

    const { signal } = this.#stop
    const answered = new AbortController()
    this.#watchTurn(AbortSignal.any([signal, answered.signal]))
    try {
      const result = await Promise.race([answer, this.#giveUpStopped(answer, answered.signal)])
      // Stopped before it has begun, OpenCode calls the turn an ordinary one.
      return signal.aborted ? CANCELLED : result
    } catch (error) {
      // A stop that comes early makes some agents answer with an error.
      if (signal.aborted && !this.disposed) return CANCELLED
      throw error
    } finally {
      answered.abort()
      // A refusal ends OpenCode's turn, also when it has asked for a second tool meanwhile.
      this.cancelAsks()
    }
  }

  #watchTurn(turnOver: AbortSignal) {
    this.#isRetrying = false
    const owner = {
      requestPermission: this.requestPermission.bind(this),
      onRetry: () => {
        this.#isRetrying = this.turnHasOutput
      },
    }
    void watchTurn(this.#service!, { sessionId: this.sessionId!, cwd: this.opts.cwd }, owner, turnOver)
  }

  /** Ends a stopped turn whose stop the agent doesn't confirm. What still comes for it is dropped. */
  async #giveUpStopped(answer: Promise<unknown>, answered: AbortSignal): Promise<PromptResult> {
    await once(this.#stop.signal, 'abort', { signal: answered })
    await wait(this.#limits.stopMs, undefined, { signal: answered })
    const letGo = () => {
      this.#leftOver = null
    }
    this.#leftOver = answer.then(letGo, letGo)
    return CANCELLED
  }

  /** An agent that still hasn't let go of a stopped prompt would mix it into the next answer. */
  async #waitFor(leftOver: Promise<void>) {
    await Promise.race([leftOver, wait(this.#limits.stopMs, undefined, { ref: false })])
    if (!this.#leftOver) return
    this.#end()
    throw new Error('에이전트가 응답하지 않아요 (Connection closed)')
  }

  override async cancel() {
    this.markCancelled()
    this.#stop.abort()
    // An agent that has gone needs no stop.
    await this.#askToStop().catch(() => {})
  }

  async #askToStop() {
    if (this.sessionId) await this.#connection?.agent.notify('session/cancel', { sessionId: this.sessionId })
  }

  override async steer(text: string): Promise<SteerResult> {
    const { sessionId } = this
    if (!this.#connection || !sessionId) throw new Error('에이전트 세션이 없어요.')
    if (this.userCancelled) return { outcome: 'promptRequired', reason: 'noRunningTurn' }
    return this.#request(STEER_METHOD, {
      sessionId,
      prompt: [{ type: 'text', text }],
      _meta: { steering: { idleBehavior: 'promptRequired' } },
    })
  }

  override async figmaStatus(): Promise<FigmaStatus> {
    return this.#figma ? this.#figma.status() : super.figmaStatus()
  }

  override async startFigmaLogin(): Promise<FigmaLogin> {
    return this.#figma ? this.#figma.startLogin() : super.startFigmaLogin()
  }

  // End.

  override dispose() {
    this.markDisposed()
    this.#end()
  }

  /** Ends the agent. Called directly, it doesn't count as the owner's doing. */
  #end() {
    this.disposed = true
    this.#figma?.dispose()
    this.#connection?.close()
    if (this.#child) void childProcesses.end(this.#child)
    this.#child = null
  }
}
