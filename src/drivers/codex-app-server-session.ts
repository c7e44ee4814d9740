import { AgentSessionBase } from '../sessions/agent-session.js'

/** Codex, through its app server. */
export class CodexAppServerSession extends AgentSessionBase {}
