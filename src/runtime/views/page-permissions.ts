import { fileURLToPath } from 'node:url'
import type { PermissionCheckDetails, ShellSession } from '../../shell/shell.js'

/**
 * Refuses every permission of a session's pages, except writing to the clipboard for copy buttons, and the microphone
 * for the app's own pages in `microphoneFiles`. Without handlers the platform would grant them all.
 */
export function restrictPermissions(session: ShellSession, microphoneFiles: readonly string[] = []) {
  function isAllowed(permission: string, details: PermissionCheckDetails, mediaTypes: readonly unknown[] = []) {
    if (permission === 'clipboard-sanitized-write') return true
    if (permission !== 'media' || mediaTypes.join() !== 'audio' || !details.isMainFrame) return false
    try {
      return microphoneFiles.includes(fileURLToPath(details.requestingUrl ?? ''))
    } catch {
      // Not the address of a file.
      return false
    }
  }
  session.setPermissionRequestHandler((_page, permission, answer, details) =>
    answer(isAllowed(permission, details, details.mediaTypes)),
  )
  session.setPermissionCheckHandler((_page, permission, _origin, details) =>
    isAllowed(permission, details, [details.mediaType]),
  )
  session.setDevicePermissionHandler(() => false)
}
