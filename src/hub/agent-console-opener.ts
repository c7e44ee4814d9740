import { randomUUID } from 'node:crypto'
import type { BrowserOutcome } from '../shared/browser.js'
import { isAgentConsoleUrl } from '../shared/web-rules.js'

/**
 * Opens the agent console in a work-browser tab, where its login lasts, or else in the system browser. The opener
 * returns at once whether the address is the console's.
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
    // After the caller's step: a navigation handler cancels its navigation first.
    void Promise.resolve()
      .then(() => execute('browser_open', { url, commandId: randomUUID() }, { user: true }))
      .catch(() => null)
      .then((outcome) => outcome?.status === 'succeeded' || openExternal(url))
    return true
  }
}
