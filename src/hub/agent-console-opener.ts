import { randomUUID } from 'node:crypto'
import type { BrowserOutcome } from '../shared/browser.js'
import { isAgentConsoleUrl } from '../shared/web-rules.js'

/**
 * Returns a function that opens the agent console in a work-browser tab, where its login is kept, or else in the system
 * browser. It returns at once whether the address is the console's.
 */
export function createAgentConsoleOpener({
  execute,
  openExternal,
}: {
  execute(tool: 'browser_open', args: object, actor: { user: true }): Promise<Pick<BrowserOutcome, 'status'>>
  openExternal(url: string): void
}) {
  return (url: string): boolean => {
    if (!isAgentConsoleUrl(url)) return false
    // Deferred, so that the caller's navigation handler cancels its navigation first.
    void Promise.resolve()
      .then(() => execute('browser_open', { url, commandId: randomUUID() }, { user: true }))
      .catch(() => null)
      .then((outcome) => outcome?.status === 'succeeded' || openExternal(url))
    return true
  }
}
