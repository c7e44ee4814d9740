/*
 * Hands the desktop app the saved account for the shop open in its session. The checks run in
 * order, first the app's header, then the session and its shop, then the account's owner, and a
 * failed one throws before anything is sent.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { HttpError, requireDesktopApp, sendJson } from '../shared/http.js'
import type { WorkSite } from '../work-site/server.js'
import type { Shops } from './data/shops.js'
import type { Sessions } from './session.js'

/** The Cafe24 account in a shop's settings. Only the shop that the work site belongs to has saved one. */
export const cafe24AccountRoutes = (sessions: Sessions, shops: Shops, account: WorkSite['account']) => ({
  'POST /api/desktop/cafe24-login'(request: IncomingMessage, response: ServerResponse) {
    requireDesktopApp(request)
    const session = sessions.of(request)
    const shop = session && shops.shopsOf(session.memberId).find(({ id }) => id === session.shopId)
    if (!session || !shop) throw new HttpError(401, 'unauthorized', '로그인이 필요해요.')
    if (shop.id !== account.cafe24Id) throw new HttpError(404, 'cafe24_not_configured', '저장된 카페24 계정이 없어요.')
    // The check above makes tenantId equal to the account's cafe24Id.
    sendJson(response, 200, { ...account, mallName: shop.koreanName, memberId: session.memberId, tenantId: shop.id })
  },
})
