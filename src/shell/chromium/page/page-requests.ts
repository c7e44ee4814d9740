import type { SchemePrivileges } from '../../shell.js'
import type { DocumentRequest } from './navigation.js'
import type { PageTarget } from './page-target.js'

export type SchemeHandler = (request: Request) => Response | Promise<Response>

interface HeldRequest extends DocumentRequest {
  resourceType: string
  request: { url: string; urlFragment?: string; method: string; headers: Record<string, string> }
}

/** The privilege that a scheme needs for a type of request. */
const NEEDED: Record<string, keyof SchemePrivileges> = { Media: 'stream', Fetch: 'supportFetchAPI' }

/**
 * Intercepts the requests that the app decides about: documents, and everything on its own URL schemes. Other requests
 * are not paused.
 */
export function createPageRequests(
  page: PageTarget,
  schemes: ReadonlyMap<string, SchemeHandler>,
  privileges: ReadonlyMap<string, SchemePrivileges>,
  mayLoad: (request: DocumentRequest) => Promise<boolean>,
) {
  /** The reply always has the whole body: intercepted requests ask for no ranges. */
  async function fulfil({ requestId, request }: HeldRequest, handler: SchemeHandler) {
    let response: Response
    try {
      response = await handler(new Request(request.url, { headers: request.headers }))
    } catch {
      return page.send('Fetch.failRequest', { requestId, errorReason: 'Failed' })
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
      return page.send('Fetch.failRequest', { requestId, errorReason: 'Failed' })
    }
    if (await mayLoad(held)) await page.call('Fetch.continueRequest', { requestId })
    else await page.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }

  // Fails only when the request has been cancelled or its page closed.
  page.on<HeldRequest>('Fetch.requestPaused', (held) => void decide(held).catch(() => {}))

  return {
    start() {
      const own = [...schemes.keys()].map((scheme) => ({ urlPattern: `${scheme}:*` }))
      const asked = { resourceType: 'Document', requestStage: 'Request' }
      // Needed for `did-fail-load`: network errors are reported in the response stage.
      const answered = { resourceType: 'Document', requestStage: 'Response', urlPattern: 'http*' }
      page.send('Fetch.enable', { patterns: [asked, answered, ...own] })
    },
  }
}
