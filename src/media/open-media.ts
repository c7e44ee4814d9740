import { join } from 'node:path'
import { MEDIA_SCHEME } from '../shared/media-rules.js'
import type { Shell } from '../shell/shell.js'
import { createMediaServer } from './media-server.js'
import { sweepFolder } from './sweep-folder.js'
import { createUrlLedger } from './url-ledger.js'

/** Registers the scheme of media addresses, which is possible only before the browser is ready. */
export function registerMediaScheme({ protocol }: Pick<Shell, 'protocol'>) {
  protocol.registerSchemesAsPrivileged([
    { scheme: MEDIA_SCHEME, privileges: { standard: true, secure: true, stream: true } },
  ])
}

/** Starts serving the chat pages' requests for pictures, videos and sounds, and deletes old cached files. */
export function openMedia({ session }: Pick<Shell, 'session'>, userDataDir: string, wrenfieldUrl: string) {
  const cacheDir = join(userDataDir, 'media-cache')
  const urlLedger = createUrlLedger()
  const shopOrigin = URL.canParse(wrenfieldUrl) ? new URL(wrenfieldUrl).origin : undefined
  const mediaServer = createMediaServer({ cacheDir, ledger: urlLedger, web: { shopOrigin } })
  session.defaultSession.protocol.handle(MEDIA_SCHEME, mediaServer.handle)
  for (const folder of [cacheDir, join(userDataDir, 'attachments')]) {
    sweepFolder(folder).catch((error) => console.warn('[media] 캐시 정리 실패:', error.message))
  }
  return { urlLedger, mediaServer }
}
