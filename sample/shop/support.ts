import type { IncomingMessage, ServerResponse } from 'node:http'
import { HttpError, requireDesktopApp, sendJson } from './http.js'
import type { Sessions } from './session.js'

/** Conversations that the support team has recovered; a member's desktop app fetches them once she is signed in. */
export function createSupport(sessions: Sessions) {
  const recovered = new Map<string, readonly object[]>()

  return {
    /** Takes the place of what was offered to this member before. */
    offerConversations: (memberId: string, conversations: readonly object[]) =>
      void recovered.set(memberId, conversations),
    routes: {
      'GET /api/desktop/conversation-restore'(request: IncomingMessage, response: ServerResponse) {
        requireDesktopApp(request)
        const session = sessions.of(request)
        if (!session) throw new HttpError(401, 'signed_out', '로그인이 필요해요.')
        sendJson(response, 200, { conversations: recovered.get(session.memberId) ?? [] })
      },
    },
  }
}
