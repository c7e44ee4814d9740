import type { ShellSession, ShellWebContents } from '../../shell.js'
import type { BrowserTargets } from '../browser/browser-targets.js'

type RequestHandler = Parameters<ShellSession['setPermissionRequestHandler']>[0]
type CheckHandler = Parameters<ShellSession['setPermissionCheckHandler']>[0]

/** Chromium's permission names with Electron's. */
const PERMISSIONS: [name: string, permission: string, mediaType?: 'audio' | 'video'][] = [
  ['microphone', 'media', 'audio'],
  ['camera', 'media', 'video'],
  ['clipboard-write', 'clipboard-sanitized-write'],
  ['pointer-lock', 'pointerLock'],
  ['keyboard-lock', 'keyboardLock'],
  ['accelerometer', 'sensors'],
  ...[
    'geolocation',
    'notifications',
    'clipboard-read',
    'display-capture',
    'idle-detection',
    'midi',
    'local-fonts',
    'persistent-storage',
    'storage-access',
    'window-management',
    'screen-wake-lock',
    'background-sync',
    'payment-handler',
  ].map((name): [string, string] => [name, name]),
]

/**
 * Calls the app's permission handlers before a page's document loads, since a headless browser can't prompt later.
 * Without a handler everything is allowed, as in Electron. The browser stores permissions by origin, so an origin has
 * all permissions that any of its open pages was granted.
 */
export function createPermissions(call: BrowserTargets['call'], contextId: Promise<string>) {
  let request: RequestHandler = null
  let check: CheckHandler = null
  const granted = new Map<ShellWebContents, { origin: string; names: string[] }>()
  /** The settings sent to the browser, by origin and name. */
  const applied = new Map<string, { setting: string; done: Promise<unknown> }>()

  async function grantedTo(contents: ShellWebContents, requestingUrl: string, origin: string) {
    const answers = PERMISSIONS.map(async ([name, permission, mediaType]) => {
      const details = { requestingUrl, isMainFrame: true }
      if (check && !check(contents, permission, origin, { ...details, ...(mediaType && { mediaType }) })) return []
      const ask = request
      const asked = { ...details, ...(mediaType && { mediaTypes: [mediaType] }) }
      return !ask || (await new Promise((resolve) => ask(contents, permission, resolve, asked))) ? name : []
    })
    return (await Promise.all(answers)).flat()
  }

  async function apply(origin: string) {
    const browserContextId = await contextId
    const names = [...granted.values()].flatMap((page) => (page.origin === origin ? page.names : []))
    const settings = PERMISSIONS.map(([name]) => {
      const key = `${origin} ${name}`
      const setting = names.includes(name) ? 'granted' : 'denied'
      if (applied.get(key)?.setting !== setting) {
        const asked = { permission: { name }, setting, origin, browserContextId }
        // The browser may not support one of them.
        applied.set(key, { setting, done: call('Browser.setPermission', asked).catch(() => {}) })
      }
      return applied.get(key)?.done
    })
    await Promise.all(settings)
  }

  return {
    setRequestHandler(next: RequestHandler) {
      request = next
    },
    setCheckHandler(next: CheckHandler) {
      check = next
    },
    async beforeDocument(contents: ShellWebContents, url: string) {
      const address = URL.parse(url)
      const origin = address?.protocol === 'file:' ? 'file:///' : (address?.origin ?? 'null')
      if (origin === 'null') return
      const names = await grantedTo(contents, url, origin)
      if (contents.isDestroyed()) return
      if (!granted.has(contents)) contents.on('destroyed', () => granted.delete(contents))
      granted.set(contents, { origin, names })
      await apply(origin)
    },
  }
}
