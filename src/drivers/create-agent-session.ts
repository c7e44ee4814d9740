import type { AgentSessionBase } from '../sessions/agent-session.js'
import type { AgentSessionOptions } from '../sessions/agent-session-options.js'
import { AcpAgentSession } from './acp/acp-session.js'
import { ClaudeSdkSession } from './claude/claude-sdk-session.js'
import { CodexAppServerSession } from './codex/codex-app-server-session.js'

/** Makes a session of the wanted vendor, not started yet. The only way the rest of the app gets one. */
export function createAgentSession(options: AgentSessionOptions): AgentSessionBase {
  const vendor = options.vendor || 'claude'
  if (vendor === 'claude') return new ClaudeSdkSession(options)
  if (vendor === 'codex') return new CodexAppServerSession(options)
  // A vendor that nobody knows fails at its start, with a sentence.
  return new AcpAgentSession(options)
}
