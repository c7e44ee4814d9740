import type { Options, Query, SDKMessage, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import { singleFlight } from '../../base/single-flight.js'

/** The SDK's entry point, as far as a session needs it. */
export interface ClaudeSdk {
  query(call: { prompt: string | AsyncIterable<SDKUserMessage>; options?: Options }): ClaudeQuery
}

/** One running Claude Code process. Some versions lack the members under `Partial`. */
export type ClaudeQuery = AsyncIterable<SDKMessage> &
  Pick<Query, 'initializationResult' | 'interrupt' | 'setModel' | 'applyFlagSettings'> &
  Partial<
    Pick<
      Query,
      | 'close'
      | 'mcpServerStatus'
      | 'setMcpServers'
      | 'reconnectMcpServer'
      | 'usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET'
    >
  > & {
    /** Exists in the SDK but is missing from its types. */
    mcpAuthenticate?(serverName: string): Promise<{ authUrl?: unknown; callbackExpected?: unknown } | undefined>
  }

/** Loads the SDK when the first session starts. A failed load is retried by the next one. */
export const loadSdk = singleFlight((): Promise<ClaudeSdk> => import('@anthropic-ai/claude-agent-sdk'))
