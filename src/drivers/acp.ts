import { AgentSessionBase } from '../sessions/agent-session.js'

/** OpenCode and the free engine, over the Agent Client Protocol. */
export class AcpAgentSession extends AgentSessionBase {}
