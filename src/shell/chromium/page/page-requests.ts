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

/** A response is sent whole, so a long medium is answered in pieces; its player asks for the rest. */
const PIECE_BYTES = 16 * 1024 * 1024

/**
 * Chromium reads a medium from its middle only over http: on a scheme that it doesn't know, a video breaks at the first
 * jump. Requests for one are therefore redirected to an http address that no server can have, and answered there.
 */
const toStream = (url: string) => url.replace(/^([^:]+):\/\//, 'http://$1.invalid/')
const fromStream = (url: string) => url.replace(/^http:\/\/([^/]+)\.invalid\//, '$1://')

function inPieces(sent: Record<string, string>) {
  const headers = new Headers(sent)
  const [, start] = /^bytes=(\d+)-$/.exec(headers.get('range') ?? '') ?? []
  if (start) headers.set('range', `bytes=${start}-${Number(start) + PIECE_BYTES - 1}`)
  return headers
}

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
  async function fulfil({ requestId, request }: HeldRequest, handler: SchemeHandler) {
    let response: Response
    try {
      response = await handler(new Request(fromStream(request.url), { headers: inPieces(request.headers) }))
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
    const { url } = held.request
    const isMedium = held.resourceType === 'Media'
    const scheme = (isMedium ? fromStream(url) : url).split(':', 1)[0]!
    const handler = schemes.get(scheme)
    if (handler) {
      const needed = NEEDED[held.resourceType]
      if (needed && !privileges.get(scheme)?.[needed])
        return page.send('Fetch.failRequest', { requestId, errorReason: 'Failed' })
      if (!isMedium || url !== fromStream(url)) return fulfil(held, handler)
      const responseHeaders = [{ name: 'location', value: toStream(url) }]
      return page.send('Fetch.fulfillRequest', { requestId, responseCode: 302, responseHeaders })
    }
    if (await mayLoad(held)) await page.call('Fetch.continueRequest', { requestId })
    else await page.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }

  // Fails only when the request has been cancelled or its page closed.
  page.on<HeldRequest>('Fetch.requestPaused', (held) => void decide(held).catch(() => {}))

  return {
    start() {
      const own = [...schemes.keys()].flatMap((scheme) => [
        { urlPattern: `${scheme}:*` },
        { urlPattern: toStream(`${scheme}://*`), resourceType: 'Media' },
      ])
      const asked = { resourceType: 'Document', requestStage: 'Request' }
      // Needed for `did-fail-load`: network errors are reported in the response stage.
      const answered = { resourceType: 'Document', requestStage: 'Response', urlPattern: 'http*' }
      page.send('Fetch.enable', { patterns: [asked, answered, ...own] })
    },
  }
}
