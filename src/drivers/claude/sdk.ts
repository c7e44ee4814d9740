import type { Options, Query, SDKMessage, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import { singleFlight } from '../../base/single-flight.js'

/** The SDK's entry point, as far as a session needs it. */
export interface ClaudeSdk {
  query(call: { prompt: string | AsyncIterable<SDKUserMessage>; options?: Options }): ClaudeQuery
}

/** One running Claude Code. What stands under `Partial` is missing in some versions. */
export type ClaudeQuery = AsyncIterable<SDKMessage> &
  Pick<Query, 'initializationResult' | 'interrupt' | 'setModel' | 'applyFlagSettings'> &
  Partial<Pick<Query, 'close' | 'mcpServerStatus' | 'setMcpServers' | 'reconnectMcpServer'>> & {
    /** The SDK has it, though its types leave it out. */
    mcpAuthenticate?(serverName: string): Promise<{ authUrl?: unknown; callbackExpected?: unknown } | undefined>
  }

/** Loads the SDK when the first session starts. Node keeps what was loaded; a failed load is tried again. */
export const loadSdk = singleFlight((): Promise<ClaudeSdk> => import('@anthropic-ai/claude-agent-sdk'))
