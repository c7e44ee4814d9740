import { type createLoginJourney, isAgentConsoleUrl, isWebAddress } from '../../shared/web-rules.js'
import type { NavigationDetails, ShellWebContents } from '../../shell/shell.js'

/** Limits the web app's view to the web app and its login pages; all other addresses open in the system browser. */
export function guardWebNavigation(
  details: NavigationDetails,
  {
    fromUrl,
    allowNavigation,
    openExternal,
  }: {
    fromUrl: string
    allowNavigation: ReturnType<typeof createLoginJourney>
    openExternal: (url: string) => void
  },
) {
  const { url, isMainFrame } = details
  // An embedded frame can't lead the page away.
  if (!isMainFrame || (!isAgentConsoleUrl(url) && allowNavigation(url, { fromUrl }))) return
  details.preventDefault()
  if (isWebAddress(url)) openExternal(url)
}

/** Blocks every navigation of an app page. `openExternal` gets its links to the web. */
export function denyNavigation(page: ShellWebContents, openExternal: (url: string) => void = () => {}) {
  page.on('will-navigate', (details) => details.preventDefault())
  page.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url)) openExternal(url)
    return { action: 'deny' }
  })
}
