import type { Options } from '@anthropic-ai/claude-agent-sdk'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { humanize, type RewriteRequest } from '../../sessions/answer-rewrite/humanize.js'
import { readConnectionSettings } from './connection-settings.js'
import { DEFAULT_VALUE } from './model-settings.js'
import type { ClaudeSdk } from './sdk.js'
import { chooseExecutable, WITHOUT_MEMORY } from './start-options.js'

/**
 * Rewrites an answer in plain words with a separate Claude process: same account and model, but without tools and not
 * saved in the user's history. A new request, or a stop, aborts the previous one.
 */
export function createAnswerRewriter(
  { cwd, env }: Pick<AgentSessionOptions, 'cwd' | 'env'>,
  startProgram: NonNullable<Options['spawnClaudeCodeProcess']>,
) {
  let running: AbortController | null = null

  return {
    async rewrite(sdk: ClaudeSdk, model: string, request: RewriteRequest): Promise<string> {
      running?.abort()
      const own = new AbortController()
      running = own
      try {
        const { executable, env: childEnv } = await chooseExecutable({ env })
        own.signal.throwIfAborted()
        const options: Options = {
          cwd,
          ...readConnectionSettings(cwd, { ...childEnv, ...WITHOUT_MEMORY }),
          persistSession: false,
          strictMcpConfig: true,
          mcpServers: {},
          spawnClaudeCodeProcess: startProgram,
          ...(model !== DEFAULT_VALUE && { model }),
          ...(executable.ok && { pathToClaudeCodeExecutable: executable.command }),
        }
        return await humanize({ query: sdk.query, options, signal: own.signal, ...request })
      } finally {
        if (running === own) running = null
      }
    },
    stop: () => running?.abort(),
  }
}
