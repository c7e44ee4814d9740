import type { ChildProcess } from 'node:child_process'
import type { AnyMessage, ClientConnection, RequestPermissionResponse } from '@agentclientprotocol/sdk'
import { parseJson } from '../../shared/read-value.js'
import type { PermissionRequest, SessionUpdate } from '../../shared/sessions.js'
import { createLineSplitter } from '../line-splitter.js'

export interface AgentHandlers {
  onUpdate(record: SessionUpdate): void
  /** Returns the id of one of the request's options, or nothing to cancel. */
  decidePermission(request: PermissionRequest): Promise<string | null | undefined> | string | null | undefined
}

/** Opens an Agent Client Protocol connection to a child that has just been started. */
export async function connectToAgent(child: ChildProcess, { onUpdate, decidePermission }: AgentHandlers) {
  let failure: Error | null = null
  let connection: ClientConnection | null = null
  child.once('error', (error) => {
    failure = error
    connection?.close(error)
  })
  // Loaded while the agent starts.
  const { client, methods, PROTOCOL_VERSION } = await import('@agentclientprotocol/sdk')
  if (failure) throw failure

  connection = client()
    .onRequest(
      methods.client.session.requestPermission,
      // Passed through unchanged: the package's own parser would drop the fields that its version doesn't know.
      (params) => params as PermissionRequest,
      async ({ params }): Promise<RequestPermissionResponse> => {
        const optionId = await decidePermission(params)
        return { outcome: optionId ? { outcome: 'selected', optionId } : { outcome: 'cancelled' } }
      },
    )
    // After an approved edit OpenCode sends the new text for an editor to show, and writes the file itself. It doesn't
    // catch a refusal.
    .onRequest(methods.client.fs.writeTextFile, () => ({}))
    .connect({ readable: readMessages(child, onUpdate), writable: writeMessages(child) })
  return { connection, protocolVersion: PROTOCOL_VERSION }
}

/**
 * The agent's messages except for its updates, which go to `onUpdate`. An answer consists of thousands of them, and the
 * package's dispatch costs many times what parsing does.
 */
function readMessages({ stdout }: ChildProcess, onUpdate: AgentHandlers['onUpdate']) {
  let stopReading = () => {}
  return new ReadableStream<AnyMessage>({
    start(controller) {
      const take = (line: string) => {
        const message = parseMessage(line)
        if (!message) return
        if ('method' in message && message.method === 'session/update') onUpdate(message.params as SessionUpdate)
        else controller.enqueue(message)
      }
      const read = createLineSplitter(take, () => console.error('[acp] a message was too long and is left out'))
      const end = () => controller.close()
      // An agent that fails at once may exit before the package is loaded.
      if (stdout!.closed) return end()
      stdout!.on('data', read).once('close', end)
      stopReading = () => void stdout!.off('data', read).off('close', end)
    },
    cancel: () => stopReading(),
  })
}

/** Returns null for output that isn't a message. Some tools print among them. */
function parseMessage(line: string): AnyMessage | null {
  const message = parseJson(line)
  return typeof message === 'object' ? (message as AnyMessage | null) : null
}

function writeMessages({ stdin }: ChildProcess) {
  // The agent may exit during a write. The end of its output is handled instead.
  stdin!.on('error', () => {})
  return new WritableStream<AnyMessage>({
    write(message) {
      stdin!.write(`${JSON.stringify(message)}\n`)
    },
  })
}
