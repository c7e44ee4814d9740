import type { IncomingMessage, ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { createGunzip } from 'node:zlib'
import { HttpError, requireDesktopApp, sendJson } from '../shared/http.js'
import type { Sessions } from './session.js'

const KEPT_BATCHES = 200

/** The support team's side: the inbox for diagnostics, and conversations that it has recovered for a member. */
export function createSupport(sessions: Sessions) {
  const recovered = new Map<string, readonly object[]>()
  const diagnostics: Record<string, unknown>[] = []

  return {
    /** The newest batches that desktop apps have sent, each with the member whose login it came with. */
    diagnostics,
    /** Takes the place of what was offered to this member before. */
    offerConversations: (memberId: string, conversations: readonly object[]) =>
      void recovered.set(memberId, conversations),
    routes: {
      'GET /api/desktop/runtime-config'(request: IncomingMessage, response: ServerResponse) {
        requireDesktopApp(request)
        sendJson(response, 200, { diagnostics: { enabled: true, includeTranscript: true } })
      },
      async 'POST /api/desktop/diagnostics'(request: IncomingMessage, response: ServerResponse) {
        requireDesktopApp(request)
        const batch = (await json(request.pipe(createGunzip())).catch(() => null)) as Record<string, unknown> | null
        if (!batch?.batch_id) throw new HttpError(400, 'bad_batch', '보낸 내용을 읽지 못했어요.')
        const session = sessions.of(request)
        if (!batch.anonymous && !session) throw new HttpError(401, 'signed_out', '로그인이 필요해요.')
        if (!diagnostics.some((known) => known.batch_id === batch.batch_id)) {
          diagnostics.push({ ...batch, sentBy: session?.memberId })
        }
        diagnostics.splice(0, diagnostics.length - KEPT_BATCHES)
        sendJson(response, 200, { ok: true })
      },
      'GET /api/desktop/conversation-restore'(request: IncomingMessage, response: ServerResponse) {
        requireDesktopApp(request)
        const session = sessions.of(request)
        if (!session) throw new HttpError(401, 'signed_out', '로그인이 필요해요.')
        sendJson(response, 200, { conversations: recovered.get(session.memberId) ?? [] })
      },
    },
  }
}
