import type { AgentSessionBase } from '../sessions/agent-session.js'
import type { AgentSessionOptions } from '../sessions/agent-session-options.js'
import { AcpAgentSession } from './acp/acp-session.js'
import { ClaudeSdkSession } from './claude/claude-sdk-session.js'
import { CodexAppServerSession } from './codex/codex-app-server-session.js'
import { QuorlixSession } from './quorlix/quorlix-session.js'

/** Returns a session of the given vendor, not started yet. The only way the rest of the app gets one. */
export function createAgentSession(options: AgentSessionOptions): AgentSessionBase {
  const vendor = options.vendor || 'claude'
  if (vendor === 'claude') return new ClaudeSdkSession(options)
  if (vendor === 'codex') return new CodexAppServerSession(options)
  if (vendor === 'quorlix') return new QuorlixSession(options)
  // The start of an unknown vendor fails with a message for the user.
  return new AcpAgentSession(options)
}
