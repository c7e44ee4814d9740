import { AgentSessionBase } from '../sessions/agent-session.js'

/** Claude Code, through the Claude Agent SDK. */
export class ClaudeSdkSession extends AgentSessionBase {}
