import type { ShellSession, ShellWebContents } from '../shell.js'
import type { BrowserTargets } from './browser-targets.js'

type RequestHandler = Parameters<ShellSession['setPermissionRequestHandler']>[0]
type CheckHandler = Parameters<ShellSession['setPermissionCheckHandler']>[0]

/** Electron's names, and what they mean to the browser. */
const PERMISSIONS = {
  media: ['microphone', 'camera'],
  geolocation: ['geolocation'],
  notifications: ['notifications'],
  'clipboard-read': ['clipboard-read'],
  'clipboard-sanitized-write': ['clipboard-write'],
  'display-capture': ['display-capture'],
  'idle-detection': ['idle-detection'],
  midi: ['midi'],
  'local-fonts': ['local-fonts'],
  'persistent-storage': ['persistent-storage'],
  'storage-access': ['storage-access'],
  'window-management': ['window-management'],
}

/**
 * Asks the app's handler about the permissions of a page before its document loads, since the browser can't wait for an
 * answer later. Without a handler everything is allowed, as in Electron.
 */
export function createPermissions(call: BrowserTargets['call'], contextId: Promise<string>) {
  let request: RequestHandler = null
  let check: CheckHandler = null
  let decided = new Set<string>()

  async function decide(contents: ShellWebContents, origin: string) {
    const browserContextId = await contextId
    const set = (name: string, granted: boolean) =>
      call('Browser.setPermission', {
        permission: { name },
        setting: granted ? 'granted' : 'denied',
        origin,
        browserContextId,
      })
    const answers = Object.entries(PERMISSIONS).map(async ([permission, names]) => {
      const ask = request
      const granted =
        (!ask || (await new Promise<boolean>((resolve) => ask(contents, permission, resolve)))) &&
        (!check || check(contents, permission))
      await Promise.all(names.map((name) => set(name, granted)))
    })
    // A browser may not know one of them.
    await Promise.allSettled(answers)
  }

  return {
    setRequestHandler(next: RequestHandler) {
      request = next
      decided = new Set()
    },
    setCheckHandler(next: CheckHandler) {
      check = next
      decided = new Set()
    },
    async beforeDocument(contents: ShellWebContents, url: string) {
      const { protocol, origin } = new URL(url)
      const asked = protocol === 'file:' ? 'file:///' : origin
      // Only a handler can tell pages of one origin apart.
      const key = request || check ? `${contents.id} ${asked}` : asked
      if (asked === 'null' || decided.has(key)) return
      decided.add(key)
      await decide(contents, asked)
    },
  }
}
