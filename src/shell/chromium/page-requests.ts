import type { DocumentRequest } from './navigation.js'
import type { PageTarget } from './page-target.js'

export type SchemeHandler = (request: Request) => Response | Promise<Response>

interface HeldRequest extends DocumentRequest {
  request: { url: string; urlFragment?: string; method: string; headers: Record<string, string> }
}

/**
 * Holds the requests that the app has a say in: documents, and everything on its own URL schemes. All others pass
 * without a stop.
 */
export function createPageRequests(
  page: PageTarget,
  schemes: ReadonlyMap<string, SchemeHandler>,
  mayLoad: (request: DocumentRequest) => Promise<boolean>,
) {
  /** The reply carries the whole file: ranges aren't asked for here. */
  async function fulfil({ requestId, request }: HeldRequest, handler: SchemeHandler) {
    let response: Response
    try {
      response = await handler(new Request(request.url, { headers: request.headers }))
    } catch {
      return page.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
    }
    const body = Buffer.from(await response.arrayBuffer())
    const responseHeaders = [...response.headers].map(([name, value]) => ({ name, value }))
    const answer = { requestId, responseCode: response.status, responseHeaders, body: body.toString('base64') }
    await page.call('Fetch.fulfillRequest', answer)
  }

  async function decide(held: HeldRequest) {
    const handler = schemes.get(held.request.url.split(':', 1)[0]!)
    if (handler) return fulfil(held, handler)
    const { requestId } = held
    if (await mayLoad(held)) await page.call('Fetch.continueRequest', { requestId })
    else await page.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }

  // An error here means that the request has gone with its page.
  page.on<HeldRequest>('Fetch.requestPaused', (held) => void decide(held).catch(() => {}))

  return {
    start() {
      const own = [...schemes.keys()].map((scheme) => ({ urlPattern: `${scheme}:*` }))
      const asked = { resourceType: 'Document', requestStage: 'Request' }
      // Only a server's answer can tell of an error that the app should hear of.
      const answered = { resourceType: 'Document', requestStage: 'Response', urlPattern: 'http*' }
      page.tell('Fetch.enable', { patterns: [asked, answered, ...own] })
    },
  }
}
