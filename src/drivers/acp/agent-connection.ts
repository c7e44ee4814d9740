import type { ChildProcess } from 'node:child_process'
import { Readable, Writable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import type { ClientConnection, RequestPermissionResponse } from '@agentclientprotocol/sdk'
import type { PermissionRequest, SessionUpdate } from '../../shared/sessions.js'

/** Screenshots travel within a message. */
const LONGEST_MESSAGE = 64 * 1024 * 1024

export interface AgentHandlers {
  onUpdate(record: SessionUpdate): void
  /** Answers with the id of one of the request's options, or with nothing. */
  decidePermission(request: PermissionRequest): Promise<string | null | undefined> | string | null | undefined
}

const asItCame = <Params>(params: unknown) => params as Params

/** Speaks the Agent Client Protocol with a child that has just been started. */
export async function connectToAgent(child: ChildProcess, { onUpdate, decidePermission }: AgentHandlers) {
  let failure: Error | null = null
  let connection: ClientConnection | null = null
  child.once('error', (error) => {
    failure = error
    connection?.close(error)
  })
  // Loaded while the agent starts.
  const { client, methods, ndJsonStream, PROTOCOL_VERSION } = await import('@agentclientprotocol/sdk')
  if (failure) throw failure

  const output = Readable.toWeb(child.stdout!) as ReadableStream<Uint8Array>
  const { session } = methods.client
  // The package's own parsers would drop the fields that its version doesn't know.
  connection = client()
    .onNotification(session.update, asItCame<SessionUpdate>, ({ params }) => onUpdate(params))
    .onRequest(
      session.requestPermission,
      asItCame<PermissionRequest>,
      async ({ params }): Promise<RequestPermissionResponse> => {
        const optionId = await decidePermission(params)
        return { outcome: optionId ? { outcome: 'selected', optionId } : { outcome: 'cancelled' } }
      },
    )
    .connect(ndJsonStream(Writable.toWeb(child.stdin!), output, { maxMessageBytes: LONGEST_MESSAGE }))
  return { connection, protocolVersion: PROTOCOL_VERSION }
}
