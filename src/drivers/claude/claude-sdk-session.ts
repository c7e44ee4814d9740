/*
 * Runs a conversation with Claude over one SDK query: messages go in through a queue, and a read
 * loop turns the frames that come back into chat updates and turn results. The start opens the
 * query and, if a saved conversation can't be resumed, opens another one. Turns and steering push
 * into the same queue, and a turn's promise settles when a result frame leaves no message
 * unanswered. A shared record of the sent messages tells which frames belong to a stopped turn, so
 * that a late result doesn't end the next one. A stop or a close can come during any wait, so the
 * state is checked again afterwards.
 */
import type { ChildProcess, ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type {
  HookCallback,
  Options,
  SDKAPIRetryMessage,
  SDKAssistantMessage,
  SDKInformationalMessage,
  SDKMessage,
  SDKResultMessage,
  SpawnOptions,
} from '@anthropic-ai/claude-agent-sdk'
import { childProcesses } from '../../base/child-processes.js'
import { AgentSessionBase, NO_RUNNING_TURN, startCancelled } from '../../sessions/agent-session.js'
import type { AgentSessionOptions, FigmaLogin, FigmaStatus, SessionInit } from '../../sessions/agent-session-options.js'
import type { RewriteRequest } from '../../sessions/answer-rewrite/humanize.js'
import { failureOf } from '../../sessions/failure-words.js'
import { NATIVE_CAPABILITIES } from '../../sessions/permissions.js'
import { RESUME_FAILED } from '../../sessions/resume-context.js'
import { applyPreferredOptions } from '../../sessions/session-options.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf, listOf } from '../../shared/read-value.js'
import type { AgentUpdate, ConfigOption, PromptBlock, PromptResult, SteerResult } from '../../shared/sessions.js'
import { createAnswerRewriter } from './answer-rewriter.js'
import { describeAssistantError } from './assistant-errors.js'
import { createFigmaConnector } from './figma-connector.js'
import { createFrameUpdates } from './frame-updates.js'
import { MessageQueue, toUserMessage } from './message-queue.js'
import { createModelSettings } from './model-settings.js'
import { createPlanMemory } from './plan-file.js'
import { type ClaudeQuery, type ClaudeSdk, loadSdk } from './sdk.js'
import { buildClaudeMcpServers, buildQueryOptions, chooseExecutable } from './start-options.js'
import { AGENT_TOOLS, createSubagentTracker } from './subagents.js'
import { CARD_TOOLS, createToolDecisions, pendingCall } from './tool-decisions.js'
import { createTurnMessages } from './turn-messages.js'

export interface ClaudeSessionOptions extends AgentSessionOptions {
  /**
   * When it is absent, the package is loaded on first use. The tests pass a fake one.
   */
  sdk?: ClaudeSdk
  /** How long to wait for the account's own Figma connector to appear. */
  figmaSettleMs?: number
}

/**
 * What `#close` has to shut down together. The object's identity also matters: `#read` compares it
 * with the current connection to notice that it has been replaced.
 */
interface Connection {
  query: ClaudeQuery
  input: MessageQueue
  abort: AbortController
}

const LOG_TAG = '[claude-sdk]'
/** After this, a turn whose stop Claude doesn't confirm ends all the same. */
const LONGEST_STOP_MS = 10_000
/** The last results of a stopped turn arrive shortly after the confirmation. */
const LAST_RESULTS_MS = 300
/**
 * The reasons that are passed on. `#takeResult` reports any other one as an ordinary end.
 */
const STOP_REASONS: ReadonlySet<unknown> = new Set(['end_turn', 'max_tokens', 'refusal'])
const CANCELLED: PromptResult = { stopReason: 'cancelled' }

/** Claude Code, through the Claude Agent SDK. One query, and with it one process, serves all turns of the session. */
export class ClaudeSdkSession extends AgentSessionBase<ClaudeSessionOptions> {
  /** Frames of any other connection are ignored. */
  #connection: Connection | null = null
  /** While Claude resumes a conversation it replays its frames, which the chat already shows. */
  #replaying = false
  /**
   * Programs that haven't exited yet. Those of the rewriter are among them, since it starts them
   * through `#startProgram`, too.
   */
  readonly #children = new Set<ChildProcess>()
  /**
   * The folder that the latest `PreToolUse` hook reported. It stays undefined without `mustAsk`,
   * because only then is the hook installed.
   */
  #shellFolder: string | undefined
  /** Error output until Claude is ready. It may contain the reason of a failed start. */
  #startOutput = ''
  /**
   * Settles when the latest turn ends and never rejects, so `cancel` can wait for it whatever the
   * outcome is.
   */
  #turnEnded: Promise<unknown> = Promise.resolve()
  /**
   * Has no models until `#open` replaces it with what Claude reports. Read it at the time of use
   * and don't keep a reference.
   */
  #settings = createModelSettings({ models: [], fast: false })

  readonly #messages = createTurnMessages()
  readonly #plans = createPlanMemory()
  readonly #subagents = createSubagentTracker((update) => this.emitUpdate(update))
  /**
   * Gets a function and not the query, because a failed resume replaces the connection.
   */
  readonly #figma = createFigmaConnector(() => this.#connection?.query ?? null)
  readonly #rewriter = createAnswerRewriter(this.opts, (command) => this.#startProgram(command))
  /**
   * Has to come after `#plans`: fields are initialized in order, and this one reads it at once.
   */
  readonly #decideTool = createToolDecisions(this, this.#plans)
  readonly #frames = createFrameUpdates(
    (update) => this.emitUpdate(update),
    this.answer,
    CARD_TOOLS,
    ({ id, name, input }) => {
      // Replayed frames still tell the plan memory what was written, but they don't start the
      // tracking of a subagent.
      if (AGENT_TOOLS.has(name) && !this.#replaying) this.#subagents.rememberAgentTool(id, input)
      this.#plans.noteWrite(name, input)
    },
  )

  /**
   * Frames and subagents both emit through here, so this one check keeps a replay out of the chat.
   */
  override emitUpdate(update: AgentUpdate) {
    if (!this.#replaying) super.emitUpdate(update)
  }

  // Start.

  protected override async prepareSession(): Promise<SessionInit> {
    const sdk = this.opts.sdk ?? (await loadSdk())
    const mcpServers = buildClaudeMcpServers(this.opts)
    this.usedMcpNames = Object.keys(mcpServers)
    this.usedMcp = this.usedMcpNames.length > 0
    const savedId = this.opts.resume?.sessionId

    // A failed resume gives null instead of an error. The session then starts anew below, and
    // `resumeError` tells the user why. Without a saved id only the second call runs.
    let init = savedId ? await this.#open(sdk, { mcpServers, resume: savedId }) : null
    this.resumed = init !== null
    if (savedId && !init) this.resumeError = RESUME_FAILED
    init ??= await this.#open(sdk, { mcpServers, sessionId: randomUUID() })

    this.steeringSupported = true
    this.supportsImagePrompt = true
    if (!this.opts.strictMcp) this.#figma.attach(this.opts.figmaSettleMs ?? 20_000)
    // Comes after the connection is open, since `setConfigOption` throws without one.
    this.optionErrors = await applyPreferredOptions(this, this.opts.options)
    return init!
  }

  /** Resolves with null when Claude can't resume the conversation. The error for that differs between versions. */
  async #open(
    sdk: ClaudeSdk,
    conversation: Pick<Options, 'mcpServers' | 'resume' | 'sessionId'>,
  ): Promise<SessionInit | null> {
    if (this.disposed) throw startCancelled()
    const choice = await chooseExecutable(this.opts)
    this.executable = choice.executable
    const options = await buildQueryOptions(this.opts, choice)
    // The session may have been closed during the waits above, when there was no connection to
    // close yet. A query started now would keep running with nobody to end it.
    if (this.disposed) throw startCancelled()

    // `{ resume: 'saved' }` gives both names the value `saved`. With only a `sessionId`, `resume`
    // stays undefined and the replay is off.
    const { resume, sessionId = resume } = conversation
    // Null means that Claude isn't ready yet. Until it is set again, error output is collected and
    // the end of the stream isn't reported as an exit.
    this.initResult = null
    this.sessionId = sessionId ?? null
    this.#replaying = resume !== undefined
    const input = new MessageQueue()
    const abort = new AbortController()
    this.#startOutput = ''
    const query = sdk.query({
      prompt: input,
      options: {
        ...options,
        ...conversation,
        abortController: abort,
        // Starting the program here puts it in `#children`, through which `#close` can end it.
        spawnClaudeCodeProcess: (command) => this.#startProgram(command),
        canUseTool: (name, tool, call) => this.#mayUseTool(name, tool, call),
        ...(this.opts.mustAsk && { hooks: { PreToolUse: [{ hooks: [this.#beforeTool] }] } }),
      },
    })
    const connection = { query, input, abort }
    // Set before the reading begins, because `#read` stops at the first frame if its connection
    // isn't the current one.
    this.#connection = connection
    // Not awaited: it runs as long as the query, and replayed frames arrive while the
    // initialization is still awaited below.
    void this.#read(connection)

    try {
      const { models, account = null, fast_mode_state: fastMode } = await query.initializationResult()
      if (this.disposed) throw startCancelled()
      this.#replaying = false
      this.#settings = createModelSettings({ models: listOf(models), fast: fastMode === 'on' })
      this.configOptions = this.#settings.options()
      this.initResult = { protocolVersion: 'claude-agent-sdk', agentCapabilities: NATIVE_CAPABILITIES, account }
      return this.initResult
    } catch (error) {
      this.#replaying = false
      this.#close(connection)
      // Closing the session makes the initialization fail, too. This check has to precede the one
      // for `resume`, or a closed session would look like a lost conversation and a second query
      // would be opened.
      if (this.disposed) throw startCancelled()
      if (resume) return null
      // The program's own output often says more than the SDK's error, so it is added to the
      // message.
      if (error instanceof Error && this.#startOutput) {
        error.message += `\n${this.#startOutput.trim()}`
      }
      throw error
    }
  }

  #startProgram({ command, args, cwd, env }: SpawnOptions) {
    const child = childProcesses.start(command, args, { cwd, env, stdio: 'pipe' })
    this.#children.add(child)
    child.once('exit', () => this.#children.delete(child))
    this.logErrorOutput(child.stderr, LOG_TAG)
    child.stderr?.on('data', (chunk) => {
      // Keeps the last 2,000 characters: with 1,900 stored, a chunk of 300 makes 2,200, and the
      // oldest 200 are dropped. Nothing is added once Claude is ready.
      if (!this.initResult) this.#startOutput = `${this.#startOutput}${chunk}`.slice(-2_000)
    })
    return child as ChildProcessWithoutNullStreams
  }

  // The agent's frames.

  async #read(connection: Connection) {
    let failure: unknown = null
    try {
      for await (const frame of connection.query) {
        if (this.#connection !== connection) return
        this.#take(frame)
      }
    } catch (error) {
      // Something must be stored even if null or undefined was thrown, because the code below
      // tells a break from an ordinary end by this value.
      failure = error ?? new Error('')
    }
    // A replaced or closed connection has been dealt with by `#close`, and a failure before Claude
    // is ready is reported by `#open`.
    if (this.#connection !== connection || !this.initResult) return
    this.#subagents.stop()
    const reason = failure ? messageOf(failure) : 'Claude 세션이 끝났어요'
    this.finishTurn(new Error(`${reason} (Connection closed)`, { cause: failure }))
    // The code isn't the program's own: 1 means that the stream threw, 0 that it just ended.
    this.markExited(failure ? 1 : 0, null)
  }

  #take(frame: SDKMessage) {
    // A stale frame belongs to a stopped turn. Its text is hidden, its error isn't noted and its
    // result doesn't end the running turn, but tool results in `user` frames are handled all the
    // same.
    const stale = this.#messages.isStale(frame)
    switch (frame.type) {
      case 'stream_event':
        if (!stale) this.#frames.handleStreamEvent(frame)
        if (frame.event?.type === 'message_start') this.endDelay()
        // The agent was stopped but begins an answer: a message sent just before the stop was still in its queue.
        if ((stale || this.userCancelled) && frame.event?.type === 'message_start') void this.#interrupt()
        break
      case 'assistant':
        if (frame.error && !stale) this.#noteError(frame)
        this.#frames.handleAssistant(frame, { hidden: stale })
        break
      case 'user':
        this.#frames.handleUser(frame)
        break
      case 'result':
        this.#takeResult(frame, stale)
        break
      case 'rate_limit_event':
        this.notify('onDiagnostic', { type: 'claude.rate_limit', data: frame.rate_limit_info ?? {} })
        break
      case 'system':
        // A frame without an id keeps the one that `#open` has set.
        if (frame.subtype === 'init') this.sessionId = frame.session_id || this.sessionId
        else if (frame.subtype === 'api_retry') this.#onRetry(frame)
        else if (frame.subtype === 'informational') this.#onInformation(frame)
        else if (frame.subtype?.startsWith('task_') && !this.#replaying) this.#subagents.observe({ ...frame })
        break
    }
  }

  /**
   * Only remembers the error. The turn goes on until its result comes, and `#takeResult` then
   * prefers this error to the result's own text.
   */
  #noteError({ error: code = 'unknown', message }: SDKAssistantMessage) {
    this.notify('onDiagnostic', { type: 'claude.error', data: { code } })
    const words = message?.content?.map((block) => (block.type === 'text' ? block.text : '')).join(' ')
    const error = describeAssistantError(code, this.scrub(words ?? ''), Boolean(this.opts.env?.ANTHROPIC_API_KEY))
    this.lastError = Object.assign(error, { code })
  }

  #onInformation({ tag, content, ...frame }: SDKInformationalMessage) {
    if (tag === 'settings_not_in_effect') {
      // One line for each error: "  <path> (<field>): <reason>"
      const paths = [...content.matchAll(/^ +(.+?)(?: \([^()]*\))?: /gm)].map(([, path]) => path)
      // From `  /a/settings.json (hooks): Expected object` the pattern takes `/a/settings.json`.
      // It needs a space after the colon, so the one in `C:\` doesn't end a path. The set gives
      // one notice for a file with several errors.
      for (const path of new Set(paths)) {
        this.notify('onNotice', `Claude Code 설정 파일에 오류가 있어 금지한 일도 막지 못해요: ${path}`)
      }
    }
    const { prompt_submit_outcome: outcome } = frame as { prompt_submit_outcome?: { reason?: string } }
    // The refusal arrives before the result, which looks like a success. `#takeResult` finds the
    // reason here.
    if (outcome) this.lastError = failureOf('hook', outcome.reason ?? '')
  }

  /**
   * A status such as 529 is reported as `busy`, null as a connection problem. The delay ends in
   * `#take` when an answer begins.
   */
  #onRetry({ attempt, max_retries: attempts, error_status: status }: SDKAPIRetryMessage) {
    // Without a status there was no response.
    if (this.turn) this.reportDelay({ reason: status ? 'busy' : 'connection', attempt, attempts })
  }

  /** Each answer of a turn ends with a result. A turn with steering has several. */
  #takeResult(result: SDKResultMessage, stale: boolean) {
    // Claude's count can be zero while a steering message is still on its way to it, so the record
    // of sent messages is asked as well.
    const hasMoreAnswers = (result.queued_turn_count ?? 0) > 0 || this.#messages.hasUnansweredMessage
    // The order of these branches matters. Without a turn the noted error is dropped, so it can't
    // be blamed on the next one. A stale result is passed over before the others can end the
    // running turn with it.
    if (!this.turn) {
      this.lastError = null
      if (hasMoreAnswers) void this.#interrupt()
    } else if (stale) {
      // This is the stopped turn's result. The running turn's result follows.
    } else if (this.userCancelled) {
      // Tells the record that this answer's result has arrived. `cancel` passes false when it
      // gives up waiting for it.
      this.#messages.stop({ resultCame: true })
      this.finishTurn(null, CANCELLED)
      if (hasMoreAnswers) void this.#interrupt()
    } else if (hasMoreAnswers) {
      // The next result decides how the turn ends.
    } else if (result.subtype !== 'success') {
      // The errors `a` and `b` become `a; b`. An empty or missing list falls back to the subtype.
      const detail = result.errors?.join('; ') || result.subtype
      this.finishTurn(this.lastError ?? new Error(`Claude 턴이 실패했어요: ${detail}`))
    } else if (result.is_error || ('prompt_ending' in result && this.lastError)) {
      // A hook that refuses the request ends it like a success, without an answer.
      this.finishTurn(this.lastError ?? new Error(result.result || 'Claude 응답 오류'))
    } else {
      // `max_tokens` is passed on as it is, while `tool_use` and null become `end_turn`.
      const { stop_reason: reason } = result
      this.finishTurn(null, { stopReason: reason && STOP_REASONS.has(reason) ? reason : 'end_turn' })
    }
  }

  /**
   * Claude may still ask for tools after a stop or while it answers a stopped message. Such calls
   * are denied here without asking the user.
   */
  #mayUseTool: NonNullable<Options['canUseTool']> = async (name, input, call) => {
    if (this.userCancelled || this.#messages.stale) return { behavior: 'deny', message: '사용자가 멈췄어요.' }
    return this.#decideTool(name, input, { ...call, cwd: this.#shellFolder })
  }

  /** Without this, Claude Code would not ask for what the user's own settings allow. */
  #beforeTool: HookCallback = async (hook) => {
    if (hook.hook_event_name !== 'PreToolUse') return {}
    const { tool_name: name, tool_input: input, tool_use_id: toolUseID, cwd } = hook
    // Remembered for `#mayUseTool`, which passes it to the decision about the call.
    this.#shellFolder = cwd
    const asks = { hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'ask' } } as const
    try {
      // `mustAsk` is certain to be there, since `#open` installs this hook only with it. An empty
      // answer leaves the decision to Claude Code's own rules.
      return this.opts.mustAsk!(pendingCall(name, fieldsOf(input), { toolUseID, cwd })) ? asks : {}
    } catch (error) {
      this.warn(`${LOG_TAG} 확인 판단 실패`, '확인 판단 오류', error)
      // When the check itself fails, the user is asked. An empty answer could let the call through
      // under the user's settings.
      return asks
    }
  }

  // Turns.

  protected override async runTurn(prompt: string | PromptBlock[]): Promise<PromptResult> {
    if (!this.#connection || this.disposed || this.exited) throw new Error('에이전트 세션이 없어요 (Connection closed)')
    const ended = this.beginTurn(this.#settings.model)
    // A separate branch for `cancel`. The caller still gets the original promise with its
    // rejection.
    this.#turnEnded = ended.catch(() => {})
    const message = toUserMessage(typeof prompt === 'string' ? [{ type: 'text', text: prompt }] : prompt)
    // Recorded before it is sent, so the record knows the uuid when the first frame that names it
    // arrives.
    this.#messages.begin(message.uuid)
    this.#connection.input.push(message)
    return ended
  }

  override async steer(text: string): Promise<SteerResult> {
    if (!this.#connection || !this.sessionId) throw new Error('에이전트 세션이 없어요.')
    // A turn may end just before the text comes, so this is an ordinary outcome and not an error.
    if (!this.turn || this.userCancelled) return NO_RUNNING_TURN
    const message = toUserMessage([{ type: 'text', text }], { priority: 'now' })
    // From now on the turn stays open until this message has its own result, even if the answer
    // under way ends first.
    this.#messages.add(message.uuid)
    this.#connection.input.push(message)
    return { outcome: 'steered' }
  }

  override async cancel() {
    this.#rewriter.stop()
    // Marked before the waits, so that frames and tool requests arriving meanwhile are already
    // treated as cancelled.
    this.markCancelled()
    const { turn } = this
    if (this.#connection) {
      // The two limits add up to 10.3 seconds at most, after which the turn ends without Claude's
      // confirmation. With `ref: false` the timers don't keep the process alive.
      await Promise.race([this.#interrupt(), wait(LONGEST_STOP_MS, undefined, { ref: false })])
      if (turn) await Promise.race([this.#turnEnded, wait(LAST_RESULTS_MS, undefined, { ref: false })])
    }
    // The turn may have ended meanwhile, and the next one may already run.
    if (!turn || this.turn !== turn) return
    // The result is still to come. The record needs to know this to recognize it as stale during
    // the next turn.
    this.#messages.stop({ resultCame: false })
    this.finishTurn(null, CANCELLED)
  }

  /**
   * Catches its own errors, because the frame handlers call it without waiting for it.
   */
  async #interrupt() {
    try {
      await this.#connection?.query.interrupt()
    } catch (error) {
      // A session closed meanwhile has nothing to stop.
      if (!this.disposed) this.warn(`${LOG_TAG} interrupt 실패`, '중단 오류', error)
    }
  }

  // Settings and services.

  override async setConfigOption(id: string, value: string): Promise<ConfigOption[]> {
    if (!this.#connection) throw new Error('에이전트 세션이 없어요.')
    // If this throws, no options are emitted.
    await this.#settings.set(this.#connection.query, id, value)
    this.emitConfigOptions(this.#settings.options())
    return this.configOptions
  }

  override async figmaStatus(): Promise<FigmaStatus> {
    return this.#figma.status()
  }

  override async startFigmaLogin(): Promise<FigmaLogin> {
    return this.#figma.startLogin()
  }

  /** Returns how much of the plan's limits is used, as Claude itself asks for it. */
  async readUsage() {
    // The SDK marks this method as experimental, so it may be absent. That gives null, as does a
    // missing connection.
    const usage = await this.#connection?.query.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET?.({
      skipBehaviors: true,
    })
    return usage?.rate_limits ?? null
  }

  /**
   * Rewrites an answer of this session in plain words. Resolves with the original when the rewrite fails a check or
   * times out.
   */
  async rewriteAnswer(request: RewriteRequest): Promise<string> {
    // Runs as a query of its own with the session's current model, so the turn and its connection
    // aren't touched.
    return this.#rewriter.rewrite(this.opts.sdk ?? (await loadSdk()), this.#settings.model, request)
  }

  // End.

  override dispose() {
    this.#rewriter.stop()
    // Marked before the connection is closed: a start that is still waiting fails through the
    // close, and `#open` then sees that it was cancelled.
    this.markDisposed()
    this.#figma.dispose()
    if (this.#connection) this.#close(this.#connection)
  }

  #close(connection: Connection) {
    // Cleared first, so that `#read` ignores what still arrives and doesn't report an exit.
    if (this.#connection === connection) this.#connection = null
    this.#subagents.stop()
    connection.input.end()
    connection.abort.abort()
    try {
      // An error here must not keep the programs below from being ended.
      connection.query.close?.()
    } catch (error) {
      console.error(`${LOG_TAG} close 실패:`, error instanceof Error ? error.name : typeof error)
    }
    // The SDK waits seven seconds before it kills a program that doesn't exit.
    for (const child of this.#children) void childProcesses.end(child)
    // `#read` stays silent about a closed connection, so a turn that is still waiting has to get
    // its error here.
    this.finishTurn(new Error('세션을 닫았어요 (Connection closed)'))
  }
}
