/*
 * Starts one agent session in a fresh temporary folder and turns a failed start into a result
 * instead of an exception. The session gets no MCP servers, and its permission callback answers
 * null. The error of a failed start supplies both a code and the words to show, and the cleanup
 * runs on either path.
 */
import { childProcesses } from '../base/child-processes.js'
import { createAgentSession } from '../drivers/create-agent-session.js'
import type { AgentSessionBase } from '../sessions/agent-session.js'
import type { AgentSessionOptions } from '../sessions/agent-session-options.js'
import { innermostMessage } from '../sessions/failure-words.js'
import type { HandshakeResult } from '../shared/diagnosis.js'
import { messageOf } from '../shared/message-of.js'
import { VENDORS, type VendorId } from '../shared/sessions.js'
import { classifyStartError, describeCause, startWithin } from './start-failures.js'

interface HandshakeOptions extends Pick<AgentSessionOptions, 'env' | 'binPath'> {
  timeoutMs?: number
  createSession?(options: AgentSessionOptions): AgentSessionBase
}

/** Tests that an agent starts: opens a session without tools in a temporary folder, and closes it without a prompt. */
export async function testHandshake(
  vendor: VendorId,
  { env = {}, binPath = null, timeoutMs, createSession = createAgentSession }: HandshakeOptions = {},
): Promise<HandshakeResult> {
  const began = Date.now()
  const folder = childProcesses.makeTemporaryFolder('wfd-doctor-')
  // Stays undefined when createSession itself throws, hence the optional call in the cleanup.
  let session: AgentSessionBase | undefined
  try {
    session = createSession({
      vendor,
      cwd: folder.path,
      mcpServers: [],
      binPath,
      env,
      onUpdate() {},
      decidePermission: () => null,
    })
    await startWithin(session, timeoutMs)
    return { ok: true, ms: Date.now() - began, code: 'ok', error: null, configOptions: session.configOptions }
  } catch (error) {
    const cause = describeCause(error, VENDORS[vendor].label)
    // A described cause also sets needsNoLogin below; without one, the innermost message of the
    // error is shown.
    const words = cause ?? innermostMessage(messageOf(error))
    const code = classifyStartError(error)
    return { ok: false, ms: Date.now() - began, code, error: words, ...(cause && { needsNoLogin: true }) }
  } finally {
    // The session goes first, since the folder is its working directory.
    session?.dispose()
    folder.remove()
  }
}
