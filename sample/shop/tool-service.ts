/*
 * Answers two HTTP routes: one takes JSON-RPC messages for the shop tools, the other gives the
 * desktop app an access token. A token issued from a web session by the second route is what
 * access.of looks up when the first is called. The tools themselves run in answerMcp, and this
 * code wraps their outcome in a JSON-RPC reply.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { setTimeout } from 'node:timers/promises'
import { HttpError, readJson, requireDesktopApp, sendJson } from '../shared/http.js'
import type { AccessTokens } from './access.js'
import type { Sessions } from './session.js'
import { answerMcp, type ToolServerDependencies } from './tools/answer-mcp.js'

const SIGNED_OUT = '로그인이 끝났어요. 렌필드에서 다시 로그인해 주세요.'

/** The shop's tools for agents, and the tokens that the desktop app gets for them with a web login. */
export function createToolService(
  dependencies: ToolServerDependencies & { access: AccessTokens; sessions: Sessions; toolServerDelayMs: number },
) {
  const { access, sessions, shops, toolServerDelayMs } = dependencies

  return {
    routes: {
      async 'POST /mcp'(request: IncomingMessage, response: ServerResponse) {
        if (toolServerDelayMs > 0) await setTimeout(toolServerDelayMs)
        const caller = access.of(request)
        const message = await readJson(request)
        const reply = (status: number, answer: object) =>
          sendJson(response, status, { jsonrpc: '2.0', id: message.id ?? null, ...answer })
        // The 401 waits until the body is read, because the reply has to carry the message's id.
        if (!caller) return reply(401, { error: { code: -32001, message: SIGNED_OUT } })
        // A message without an id is a notification: it gets an empty 202 and answerMcp never runs
        // for it.
        if (!('id' in message)) return response.writeHead(202).end()
        const result = await answerMcp(caller, message, dependencies)
        // Null from answerMcp means an unknown method. The empty object for a ping is truthy, so
        // it still counts as a result.
        reply(200, result ? { result } : { error: { code: -32601, message: '없는 요청이에요.' } })
      },

      'POST /api/mcp/desktop-token'(request: IncomingMessage, response: ServerResponse) {
        requireDesktopApp(request)
        const session = sessions.of(request)
        // A session alone is not enough: its member must also still be able to open its shop.
        if (!session || !shops.open(session.memberId, session.shopId)) {
          throw new HttpError(401, 'signed_out', '로그인이 필요해요.')
        }
        sendJson(response, 200, access.issue(session))
      },
    },
  }
}
