/*
 * Answers the API requests of one shop. answerApi turns the method and path into a key of ROUTES
 * and hands the handler the open shop, the account, the query and the body. What a handler returns
 * is the data of the reply, or a Download; failures leave as an HttpError with 400 for a bad
 * period, 404 for something not found and 422 for input that a shop operation refused.
 */
import { HttpError } from '../shared/http.js'
import type { Account, Report, Result } from './data/records.js'
import type { ShopData } from './data/shops.js'

interface Call {
  shop: ShopData
  account: Account
  /**
   * NaN when the path has no number; the handlers whose key lacks `:id` don't read it.
   */
  id: number
  query: URLSearchParams
  body: Record<string, unknown>
}

/** A response that the browser saves as a file. */
export class Download {
  constructor(
    readonly name: string,
    readonly content: string,
  ) {}
}

const daysOf = (query: URLSearchParams) => {
  // A missing parameter means 30 days, but an empty one becomes 0 and is refused.
  const days = Number(query.get('days') ?? 30)
  if (![7, 30, 90].includes(days)) throw new HttpError(400, 'bad_period', '7일, 30일, 90일 가운데 골라 주세요.')
  return days
}

/**
 * The name comes with its Korean object particle, such as 캠페인을, because the message continues the
 * sentence after it.
 */
function found<T>(value: T | null | undefined, name: string): T {
  if (value === null || value === undefined) throw new HttpError(404, 'not_found', `${name} 찾지 못했어요.`)
  return value
}

/**
 * Converts the result of a shop operation to a response, or throws the errors that the page shows next to its fields.
 */
function settled<T extends object>(result: Result<T>) {
  if (!result.ok) throw new HttpError(422, 'refused', result.error, result.fields)
  // Takes the flag off, so that { ok: true, campaign } is answered as { campaign }.
  const { ok, ...answer } = result
  return answer
}

const reportOf = ({ shop, query }: Call) =>
  settled(
    shop.reports.report({
      kind: query.get('kind'),
      unit: query.get('unit'),
      from: query.get('from'),
      to: query.get('to'),
    }),
  ).report

/** Text that begins like a formula would be run by a spreadsheet. */
const csvCell = (value: string | number | null) => {
  // Only strings get the apostrophe: the number -5 stays -5, while the text "-5" becomes '-5. Null
  // becomes an empty cell.
  const text = typeof value === 'string' && /^[=+\-@\t\r]/.test(value) ? `'${value}` : String(value ?? '')
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

function toCsv({ columns, rows, totals }: Report) {
  const lines = [columns.map(({ name }) => name), ...rows, totals].map((row) => row.map(csvCell).join(','))
  // The byte order mark lets spreadsheets recognise UTF-8, without which Korean text may be
  // garbled.
  return `\ufeff${lines.join('\r\n')}\r\n`
}

const ROUTES: Record<string, (call: Call) => unknown> = {
  'GET /api/session/accounts/me': ({ account }) => account,
  'GET /api/overview': ({ shop, query }) => shop.reports.overview(daysOf(query)),

  'GET /api/crm/campaigns': ({ shop }) => ({ items: shop.campaigns.list() }),
  'GET /api/crm/campaigns/:id': ({ shop, id }) => found(shop.campaigns.get(id), '캠페인을'),
  'GET /api/crm/segments': ({ shop }) => ({ items: shop.campaigns.segments() }),
  'POST /api/crm/campaigns': ({ shop, body }) => settled(shop.campaigns.create(body)),
  'POST /api/crm/campaigns/:id'({ shop, id, body }) {
    // Looked up first, so that an unknown id gives 404 instead of the 422 that settled makes of a
    // refused update.
    found(shop.campaigns.get(id), '캠페인을')
    return settled(shop.campaigns.update(id, body))
  },

  'GET /api/crm/coupons': ({ shop }) => ({ items: shop.coupons.list() }),
  'POST /api/crm/coupons': ({ shop, body }) => settled(shop.coupons.create(body)),

  'GET /api/assets': ({ shop }) => ({
    items: shop.assets
      .list()
      .map(({ id, folder, name, type }) => ({ id, folder, name, type }))
      .reverse(),
  }),

  'GET /api/orders': ({ shop, query }) => shop.orderDesk.latest(Number(query.get('limit')) || 400),
  'GET /api/orders/alerts': ({ shop }) => shop.orderDesk.alerts(),
  'POST /api/orders/alerts': ({ shop, body }) => settled(shop.orderDesk.saveAlerts(body)),

  'GET /api/crm/messages': ({ shop }) => ({ items: shop.messages.list() }),
  'GET /api/crm/messages/:id': ({ shop, id }) => found(shop.messages.get(id), '문의를'),
  'POST /api/crm/messages/:id/replies'({ shop, account, id, body }) {
    found(shop.messages.get(id), '문의를')
    return settled(shop.messages.reply(id, account.name, body.text))
  },

  'GET /api/meta/campaigns': ({ shop, query }) => ({ items: shop.ads(daysOf(query)) }),
  'GET /api/meta/campaigns/:id': ({ shop, id, query }) =>
    found(
      shop.ads(daysOf(query)).find((campaign) => campaign.id === id),
      '광고를',
    ),

  'GET /api/reports': reportOf,
  'GET /api/reports/csv'(call) {
    const report = reportOf(call)
    return new Download(`${call.shop.shop.koreanName} ${report.title} ${report.from}~${report.to}.csv`, toCsv(report))
  },

  'GET /api/work-inbox/signals'({ shop, query }) {
    const status = query.get('status')
    // A missing limit, 0 or a text that isn't a number becomes 20; then 500 is cut to 100 and -3
    // raised to 1.
    const limit = Math.min(100, Math.max(1, Number(query.get('limit')) || 20))
    const items = shop.signals.list().filter((signal) => status === null || signal.status === status)
    return { items: items.slice(0, limit) }
  },
  'POST /api/work-inbox/signals/:id/done'({ shop, id }) {
    if (!shop.signals.finish(id)) throw new HttpError(404, 'not_found', '할 일을 찾지 못했어요.')
    return {}
  },
}

/** Answers one request about the open shop. The handlers see no other shop. */
export function answerApi(method: string, path: string, call: Omit<Call, 'id'>) {
  // Takes the first path segment of 1 to 12 digits: /api/crm/campaigns/5003 gives 5003 and the key
  // ends in /:id. A segment such as 12ab doesn't match, so that path finds no route.
  const id = /\/(\d{1,12})(?=\/|$)/.exec(path)?.[1]
  const route = ROUTES[`${method} ${id === undefined ? path : path.replace(`/${id}`, '/:id')}`]
  if (!route) throw new HttpError(404, 'not_found', '없는 주소예요.')
  return route({ ...call, id: Number(id) })
}
