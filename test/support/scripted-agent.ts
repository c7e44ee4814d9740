import type { AccountEffects } from '../../src/accounts/accounts.js'
import { emptyUsage } from '../../src/accounts/usage-record.js'
import { AgentSessionBase } from '../../src/sessions/agent-session.js'
import type { AgentSessionOptions, SessionInit } from '../../src/sessions/agent-session-options.js'
import { NATIVE_CAPABILITIES } from '../../src/sessions/permissions.js'
import type { AgentUpdate, ConfigOption, PromptBlock, SteerResult } from '../../src/shared/sessions.js'

/** A fake agent whose answers are controlled by the test. */
export class ScriptedSession extends AgentSessionBase {
  readonly prompts: (string | PromptBlock[])[] = []
  readonly steered: string[] = []

  constructor(
    options: AgentSessionOptions,
    readonly script: AgentScript,
  ) {
    super(options)
  }

  protected override async prepareSession(): Promise<SessionInit> {
    await this.script.start?.(this)
    if (this.disposed) throw new Error('세션 시작이 취소됐어요 (Connection closed)')
    const saved = this.opts.resume?.sessionId
    this.resumed = Boolean(saved && this.script.resumes)
    this.sessionId = this.resumed ? saved! : crypto.randomUUID()
    this.usedMcpNames = this.opts.mcpServers.map(({ name }) => name)
    this.steeringSupported = true
    this.supportsImagePrompt = true
    this.emitConfigOptions(this.script.options ?? [])
    return { protocolVersion: 'script', agentCapabilities: NATIVE_CAPABILITIES }
  }

  protected override runTurn(input: string | PromptBlock[]) {
    this.prompts.push(input)
    return this.beginTurn(null)
  }

  override async steer(text: string): Promise<SteerResult> {
    this.steered.push(text)
    return { outcome: this.turn ? 'steered' : 'promptRequired' }
  }

  override async setConfigOption(id: string, value: string): Promise<ConfigOption[]> {
    await this.script.change?.(id, value)
    this.emitConfigOptions(
      this.configOptions.map((option) => (option.id === id ? { ...option, currentValue: value } : option)),
    )
    return this.configOptions
  }

  async rewriteAnswer({ text }: { text: string }) {
    return this.script.rewrite?.(text) ?? text
  }

  override async cancel() {
    this.markCancelled()
    this.finishTurn(null, { stopReason: 'cancelled' })
  }

  override dispose() {
    this.markDisposed()
    this.finishTurn(new Error('세션을 닫았어요 (Connection closed)'))
  }

  update(update: AgentUpdate) {
    this.emitUpdate(update)
  }
  say(text: string) {
    this.emitUpdate({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } })
  }
  /** The program ends by itself. */
  crash() {
    this.finishTurn(new Error('프로세스가 종료됐어요 (Connection closed)'))
    this.markExited(1, null)
  }
}

export interface AgentScript {
  /** The agent finds its saved sessions again. */
  resumes?: boolean
  options?: ConfigOption[]
  start?(session: ScriptedSession): unknown
  change?(id: string, value: string): unknown
  /** Simplifies an answer's wording. */
  rewrite?(text: string): string
}

/** A computer without any agent login. The vendors' programs and servers are never used. */
const withoutVendors = (): AccountEffects => ({
  environment: {},
  homeDir: '/nonexistent',
  fetchImpl: async () => new Response(null, { status: 503 }),
  syncProfile: async () => {},
  readCredential: async () => null,
  readOpencodeProviders: async () => null,
  codexUsage: { readCodexUsage: async () => emptyUsage('login-required'), isCodexUsageInFlight: () => false },
})

/** Stands in for the agent programs. Every session that was made is kept, the newest last. */
export function createScriptedAgent(script: AgentScript = {}) {
  const sessions: ScriptedSession[] = []
  return {
    script,
    sessions,
    accountEffects: withoutVendors(),
    createSession(options: AgentSessionOptions) {
      const session = new ScriptedSession(options, script)
      sessions.push(session)
      return session
    },
  }
}
