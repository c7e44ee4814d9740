import type { SchemePrivileges } from '../../shell.js'
import type { DocumentRequest } from './navigation.js'
import type { PageTarget } from './page-target.js'

export type SchemeHandler = (request: Request) => Response | Promise<Response>

interface HeldRequest extends DocumentRequest {
  resourceType: string
  request: { url: string; urlFragment?: string; method: string; headers: Record<string, string> }
}

/** What a scheme must be registered with to answer a kind of request. */
const NEEDED: Record<string, keyof SchemePrivileges> = { Media: 'stream', Fetch: 'supportFetchAPI' }

/**
 * Holds the requests that the app has a say in: documents, and everything on its own URL schemes. All others pass
 * without a stop.
 */
export function createPageRequests(
  page: PageTarget,
  schemes: ReadonlyMap<string, SchemeHandler>,
  privileges: ReadonlyMap<string, SchemePrivileges>,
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
    const { requestId } = held
    const scheme = held.request.url.split(':', 1)[0]!
    const handler = schemes.get(scheme)
    if (handler) {
      const needed = NEEDED[held.resourceType]
      if (!needed || privileges.get(scheme)?.[needed]) return fulfil(held, handler)
      return page.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
    }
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
