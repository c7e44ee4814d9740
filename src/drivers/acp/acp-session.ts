import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { ClientConnection } from '@agentclientprotocol/sdk'
import { childProcesses } from '../../base/child-processes.js'
import { AgentSessionBase, attachExitHandler, errorWithCode, NO_RUNNING_TURN } from '../../sessions/agent-session.js'
import type { AgentSessionOptions, FigmaLogin, FigmaStatus, SessionInit } from '../../sessions/agent-session-options.js'
import { buildAgentEnv } from '../../sessions/child-environment.js'
import { resolveVendorBinary } from '../../sessions/executables/vendor-binary.js'
import { failureWith } from '../../sessions/failure-words.js'
import { autoApprovePermission } from '../../sessions/permissions.js'
import { chooseSessionStart, RESUME_FAILED } from '../../sessions/resume-context.js'
import { applyPreferredOptions, pickModelOption } from '../../sessions/session-options.js'
import { messageOf } from '../../shared/message-of.js'
import type {
  AgentCapabilities,
  ConfigOption,
  PendingToolCall,
  PermissionRequest,
  PromptBlock,
  PromptResult,
  SessionUpdate,
  SteerResult,
} from '../../shared/sessions.js'
import { createFigmaConnector } from '../opencode/figma-connector.js'
import { createLocalService, type LocalService } from '../opencode/local-service.js'
import { watchSettingsError } from '../opencode/opencode-failures.js'
import { type AcpLaunch, opencodeLaunch } from '../opencode/opencode-launch.js'
import { MAY_LEARN, pickAvailableModel } from '../opencode/opencode-plans.js'
import { removeOrphanedLocks } from '../opencode/orphaned-locks.js'
import { delayOf, longLimitError, type RetryStatus } from '../opencode/retry-status.js'
import { askingRules, reviewRules, setSessionRules } from '../opencode/session-rules.js'
import { createSubagentTracker } from '../opencode/subagents.js'
import { createToolGate, type ToolGate } from '../opencode/tool-gate.js'
import { planOfTodos, withExitStatus } from '../opencode/tool-results.js'
import { hasBegun, watchTurn } from '../opencode/turn-watcher.js'
import { connectToAgent } from './agent-connection.js'

export const STEER_METHOD = '_session/steering'

/** How long to wait for an agent to confirm a stop. After that, the turn ends all the same. */
const STOP_MS = 10_000
const NO_MODEL = '모델 메뉴에서 쓸 모델을 고르거나, 설정에서 OpenCode 계정을 등록해 주세요.'

export interface AcpSessionOptions extends AgentSessionOptions {
  limits?: { stopMs?: number }
}

interface AcpInit extends SessionInit {
  _meta?: { steering?: { supported?: unknown } } | null
}
interface WithOptions {
  configOptions?: ConfigOption[] | null
}

const CANCELLED: PromptResult = { stopReason: 'cancelled' }
/**
 * OpenCode reads its input in a time that grows with the square of its length, and does nothing else meanwhile. Some
 * megabytes take so long that it loses the connection to its own service, and the turn fails.
 */
const pictureAsFile = (block: PromptBlock) =>
  block.type === 'image' && block.path
    ? {
        type: 'resource_link',
        uri: pathToFileURL(block.path).href,
        name: basename(block.path),
        mimeType: block.mimeType,
      }
    : block
export const requestCancelled = () => new Error('요청이 취소됐어요.')

/** OpenCode over the Agent Client Protocol, and the base of the free engine's session. */
export class AcpAgentSession<Options extends AcpSessionOptions = AcpSessionOptions> extends AgentSessionBase<Options> {
  #child: ChildProcess | null = null
  #connection: ClientConnection | null = null
  #service: LocalService | null = null
  #settingsError = watchSettingsError(null)
  readonly #subagents = createSubagentTracker((update) => this.emitUpdate(update))
  #gate: ToolGate | null = null
  #figma: ReturnType<typeof createFigmaConnector> | null = null
  /** While the agent loads a saved conversation it replays its updates, which the chat already shows. */
  #replaying = false
  /** Aborted when the running prompt is stopped, with what its turn ends with. */
  #stop = new AbortController()
  /** A stopped prompt that the agent still works on. */
  #stoppedPrompt: Promise<void> | null = null
  readonly #stopMs = this.opts.limits?.stopMs ?? STOP_MS
  /** A free model that nobody has chosen, though there is no other to begin with. It gets no request. */
  #unchosenModel?: string | null

  // Start.

  /** Finds the agent's program and returns how to start it with the app's plugin. */
  protected async resolveLaunch(plugin: string): Promise<{ launch: AcpLaunch; service: LocalService }> {
    const { vendor, cwd, env, binPath, reviewReadOnly, mcpServers } = this.opts
    if (vendor !== 'opencode') throw new Error(`알 수 없는 벤더: ${vendor}`)
    const checkEnv = buildAgentEnv(vendor, env)
    const found = resolveVendorBinary(vendor, { checkEnv, binPath })
    if (!found.ok) {
      throw errorWithCode(
        'OpenCode 실행 파일을 찾지 못했어요. 설정에서 설치하거나 경로를 직접 지정해 주세요.',
        'ENOENT',
      )
    }
    const service = await createLocalService('opencode')
    const launch = opencodeLaunch(found, checkEnv, service, {
      reviewReadOnly,
      servers: mcpServers.map(({ name }) => name),
      plugin,
    })
    this.#figma = createFigmaConnector(launch, cwd)
    return { launch, service }
  }

  protected override async prepareSession(): Promise<SessionInit> {
    const gate = await createToolGate({
      ...this.opts,
      sessionId: () => this.sessionId,
      allows: (call) => this.#allows(call),
      onRequest: () => this.endDelay(),
      giveUp: (error) => this.#endTurn(error),
    })
    this.#gate = gate
    const { launch, service } = await this.resolveLaunch(gate.plugin)
    if (this.disposed) {
      void gate.dispose()
      throw new Error('세션 시작이 취소됐어요.')
    }
    this.#service = service
    this.ownSecrets.push(service.password)
    const { vendor, cwd, mcpServers } = this.opts
    const child = childProcesses.start(launch.command, launch.args, { cwd, env: launch.env, stdio: 'pipe' })
    this.#child = child
    if (launch.quiet) child.stderr?.resume()
    else this.logErrorOutput(child.stderr, `[${vendor}-acp]`)
    this.#settingsError = watchSettingsError(child.stderr)
    attachExitHandler(this, child)
    // The last session's process may end before or after this one has started.
    void removeOrphanedLocks(launch.env)
    child.once('exit', () => void removeOrphanedLocks(launch.env))

    const { connection, protocolVersion } = await connectToAgent(child, {
      onUpdate: (record) => {
        if (record?.update && !this.isIgnoringUpdates) this.receiveUpdate(record)
      },
      decidePermission: (request) => this.#decidePermission(request),
    })
    this.#connection = connection
    if (this.disposed) connection.close()
    const init = await this.#request<AcpInit>('initialize', { protocolVersion, clientCapabilities: {} })
    const { agentCapabilities, _meta: meta } = init
    this.steeringSupported = Boolean(meta?.steering?.supported)
    this.supportsImagePrompt = Boolean(agentCapabilities?.promptCapabilities?.image)

    const takesHttp = agentCapabilities?.mcpCapabilities?.http
    const servers = mcpServers.filter(({ type }) => takesHttp || type !== 'http')
    this.usedMcp = servers.length > 0
    this.usedMcpNames = servers.map(({ name }) => name)
    const options = await this.#openSession(agentCapabilities, { cwd, mcpServers: servers })
    await this.#setRules(options?.find(({ category }) => category === 'mode')?.currentValue)
    this.configOptions = this.shownOptions(options ?? [])
    await this.applyPreferences()
    if (vendor === 'opencode') await this.#leaveFreeModel(this.opts)
    return init
  }

  protected async applyPreferences() {
    this.optionErrors = await applyPreferredOptions(this, this.opts.options)
  }

  /** OpenCode begins with a free model, whatever its user is logged in to. A review's model is the app's choice. */
  async #leaveFreeModel({ options, reviewReadOnly }: Options) {
    const model = pickModelOption<ConfigOption>(this.configOptions)
    if (!model || !MAY_LEARN.test(model.currentValue ?? '')) return
    if (model.currentValue === options?.model && !reviewReadOnly) return
    const own = await this.#service!.request<{ model?: string }>('/config', NO_MODEL, AbortSignal.timeout(STOP_MS))
    const values = model.options.map(({ value }) => value)
    const next = pickAvailableModel(null, own.model, values)
    if (next) await this.setConfigOption(model.id, next)
    else if (reviewReadOnly) throw failureWith('settings', NO_MODEL)
    else this.#unchosenModel = model.currentValue
  }

  /** Loads the saved session, or opens a new one. Resolves with the agent's options. */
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

  /** Tightens the permissions of a review, and of a session that has to ask and has no other way. */
  async #setRules(agentName: string | null | undefined) {
    const { vendor, cwd, reviewReadOnly } = this.opts
    const askBeforeChanges = this.opts.askBeforeChanges || (this.opts.mustAsk && !this.#gate!.isLoaded())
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
      // The output closes before the exit event. Waiting for the exit here means that a caller who sees the connection
      // closed also finds `exited` set.
      if (connection.signal.aborted && !this.disposed && this.#child) {
        await childProcesses.end(this.#child)
        if (!this.initResult) throw (await this.#settingsError()) ?? error
      }
      throw error
    }
  }

  // Updates and requests from the agent.

  protected get isIgnoringUpdates() {
    // What an error has stopped would be reported as failed, though it may have been done.
    const isFailing = this.#stop.signal.reason instanceof Error
    return this.disposed || this.#replaying || this.#stoppedPrompt !== null || isFailing
  }

  protected receiveUpdate(record: SessionUpdate) {
    const { update } = record
    try {
      if (update.sessionUpdate === 'config_option_update' && Array.isArray(update.configOptions)) {
        const configOptions = this.shownOptions(update.configOptions)
        this.emitConfigOptions(configOptions)
        return this.deliver({ ...record, update: { ...update, configOptions } })
      }
      if (update.sessionUpdate === 'agent_message_chunk' && update.content.type === 'text') {
        if (this.#gate?.answers.isSummary(update.messageId)) return
        const chunk = this.answer.add(update.messageId ?? '', update.content.text)
        return this.deliver({ ...record, update: { ...update, ...chunk } })
      }
      this.deliver({ ...record, update: withExitStatus(update) })
      if (update.sessionUpdate === 'tool_call') this.#gate?.reported(update.toolCallId)
      // After a stop they would be reported as failed.
      if (!this.#stop.signal.aborted) this.#subagents.observe(update)
      const plan = planOfTodos(update)
      if (plan) this.emitUpdate(plan)
    } catch (error) {
      // An invalid update must not block the following ones.
      console.error(`[${this.opts.vendor}-acp] an update was dropped:`, (error as Error).name)
    }
  }

  async #allows(call: PendingToolCall) {
    await this.#gate?.untilReported(call.toolCallId)
    return !this.#stop.signal.aborted && !this.disposed && (await this.requestPermission(call))
  }

  /** Whether the gate has decided on a call before it began. Commands and edits may have a policy besides. */
  #isDecided({ kind }: PendingToolCall) {
    const hasPolicy = this.opts.askBeforeChanges && (kind === 'execute' || kind === 'edit')
    return !hasPolicy && this.opts.mustAsk !== undefined && this.#gate!.isLoaded()
  }

  /** A stop cancels the request. A later answer is ignored. */
  async #decidePermission(request: PermissionRequest) {
    const { signal } = this.#stop
    if (signal.aborted || this.disposed) return null
    if (this.#isDecided(request.toolCall)) return autoApprovePermission(request)
    const stopped = new Promise<null>((resolve) => {
      signal.addEventListener('abort', () => resolve(null), { once: true })
    })
    return Promise.race([stopped, this.opts.decidePermission(request)])
  }

  // Settings.

  /** The agent's options as the user sees them. */
  protected shownOptions(options: ConfigOption[]): ConfigOption[] {
    return options
  }

  override async setConfigOption(id: string, value: string): Promise<ConfigOption[]> {
    const options = await this.changeOption(id, value)
    if (Array.isArray(options)) this.configOptions = this.shownOptions(options)
    return this.configOptions
  }

  /** Resolves with the agent's own options after the change. */
  protected async changeOption(configId: string, value: string): Promise<ConfigOption[] | null | undefined> {
    const change = { sessionId: this.sessionId, configId, value }
    return (await this.#request<WithOptions>('session/set_config_option', change)).configOptions
  }

  // Turns.

  protected override async runTurn(input: string | PromptBlock[]): Promise<PromptResult> {
    this.#stop = new AbortController()
    if (this.#stoppedPrompt) await this.#waitForStoppedPrompt(this.#stoppedPrompt)
    const model = pickModelOption(this.configOptions)?.currentValue ?? null
    if (model === this.#unchosenModel && model !== this.opts.options?.model) throw failureWith('settings', NO_MODEL)
    return this.runPrompt(input, model)
  }

  protected async runPrompt(input: string | PromptBlock[], model: string | null): Promise<PromptResult> {
    if (this.userCancelled || this.disposed) throw requestCancelled()
    this.noteModel(model)
    const prompt = typeof input === 'string' ? [{ type: 'text', text: input }] : input.map(pictureAsFile)
    this.#gate?.answers.beginTurn()
    const { signal } = this.#stop
    const send = () => this.#request<PromptResult>('session/prompt', { sessionId: this.sessionId, prompt })
    const sentAt = Date.now()
    const answer = send().catch(async (error) => {
      // After a busy moment, OpenCode sends it to its own service on a connection that has been closed meanwhile.
      const session = { sessionId: this.sessionId!, cwd: this.opts.cwd }
      const isLost = messageOf(error).endsWith('OpenCode service failure')
      if (!isLost || (await hasBegun(this.#service!, session, sentAt)) || signal.aborted) throw error
      console.warn('[acp] sends a prompt again that never reached its conversation')
      return send()
    })
    const over = new AbortController()
    this.#watchTurn(AbortSignal.any([signal, over.signal]))
    // Some agents answer an early stop with an error, others report an ordinary end.
    const end = await Promise.race([answer, this.#endUnconfirmedStop(answer, over.signal)]).catch((error) => error)
    over.abort()
    this.#subagents.stop()
    // A refusal ends OpenCode's turn, even when it has asked for a second tool meanwhile.
    this.cancelAsks()
    const result = this.answered ?? (signal.aborted && !this.disposed ? signal.reason : end)
    if (result instanceof Error) throw result
    return result
  }

  /** The turn's result once its answer is complete, though the agent may still work. */
  protected get answered(): PromptResult | null {
    return this.#gate?.answers.result(this.sessionId) ?? null
  }

  #watchTurn(turnOver: AbortSignal) {
    const owner = {
      requestPermission: async (call: PendingToolCall) => this.#isDecided(call) || this.requestPermission(call),
      onRetry: (status: RetryStatus) => {
        const refusal = this.limitError(status)
        if (refusal) void this.#endTurn(refusal)
        else this.reportDelay(delayOf(status))
      },
    }
    void watchTurn(this.#service!, { sessionId: this.sessionId!, cwd: this.opts.cwd }, owner, turnOver)
  }

  /** Returns the error that ends the turn instead of a long wait. */
  protected limitError(status: RetryStatus): Error | null {
    return longLimitError(status)
  }

  /** Ends a stopped turn when the agent doesn't confirm the stop. Its later updates are dropped. */
  async #endUnconfirmedStop(answer: Promise<unknown>, turnOver: AbortSignal): Promise<PromptResult> {
    await once(this.#stop.signal, 'abort', { signal: turnOver })
    await wait(this.#stopMs, undefined, { signal: turnOver })
    const release = () => {
      this.#stoppedPrompt = null
    }
    this.#stoppedPrompt = answer.then(release, release)
    return this.#stop.signal.reason
  }

  /** An agent that still works on a stopped prompt would mix it into the next answer. */
  async #waitForStoppedPrompt(stoppedPrompt: Promise<void>) {
    await Promise.race([stoppedPrompt, wait(this.#stopMs, undefined, { ref: false })])
    if (!this.#stoppedPrompt) return
    this.endAgent()
    throw new Error('에이전트가 응답하지 않아요 (Connection closed)')
  }

  override async cancel() {
    this.markCancelled()
    await this.#endTurn(CANCELLED)
  }

  async #endTurn(result: PromptResult | Error) {
    this.#stop.abort(result)
    // An agent that has exited needs no stop.
    await this.stopPrompt().catch(() => {})
  }

  protected async stopPrompt() {
    if (this.sessionId) await this.#connection?.agent.notify('session/cancel', { sessionId: this.sessionId })
  }

  override async steer(text: string): Promise<SteerResult> {
    const { sessionId } = this
    if (!this.#connection || !sessionId) throw new Error('에이전트 세션이 없어요.')
    if (this.userCancelled) return NO_RUNNING_TURN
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
    this.endAgent()
  }

  /** Ends the agent's process. Without `markDisposed`, the measurements don't count it as the owner's dispose. */
  protected endAgent() {
    this.disposed = true
    void this.#gate?.dispose()
    this.#figma?.dispose()
    this.#connection?.close()
    if (this.#child) void childProcesses.end(this.#child)
    this.#child = null
  }
}
