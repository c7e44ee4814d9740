/*
 * Receives and serves file contents for uploads that the shops already know by id. An upload
 * accepts bytes until it is registered and is readable only afterwards; neither route changes that
 * flag.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { HttpError, readBytes, sendJson } from '../shared/http.js'
import type { Shops } from './data/shops.js'

/** The storage behind the asset library: takes the files that its tools have announced, and serves them. */
export function uploadRoutes(shops: Shops) {
  const missing = () => new HttpError(404, 'not_found', '없는 파일이에요.')
  // Splitting always yields at least one piece, so the last one exists.
  const uploadAt = ({ pathname }: URL) => shops.upload(pathname.split('/').at(-1)!)
  return {
    async 'PUT /uploads/:id'(request: IncomingMessage, response: ServerResponse, url: URL) {
      const upload = uploadAt(url)
      if (!upload || upload.isRegistered) throw missing()
      // Repeating the request before registration replaces the earlier content.
      upload.content = await readBytes(request, upload.size)
      sendJson(response, 200, { ok: true })
    },
    'GET /uploads/:id'(_request: IncomingMessage, response: ServerResponse, url: URL) {
      const upload = uploadAt(url)
      if (!upload?.isRegistered) throw missing()
      response.writeHead(200, { 'content-type': upload.type, 'x-content-type-options': 'nosniff' })
      response.end(upload.content)
    },
  }
}
