import { type createLoginJourney, isAgentConsoleUrl, isWebAddress } from '../../shared/web-rules.js'
import type { NavigationDetails, ShellWebContents } from '../../shell/shell.js'

/** Keeps the web app's view on the web app and on the way through a login; everything else goes to the browser. */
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
  if (!isAgentConsoleUrl(url) && allowNavigation(url, { fromUrl, isMainFrame })) return
  details.preventDefault()
  // An embedded frame must not open windows by itself.
  if (isMainFrame && isWebAddress(url)) openExternal(url)
}

/** Keeps an app page where it is; links to the web open in the system browser. */
export function denyNavigation(page: ShellWebContents, openExternal: (url: string) => void) {
  page.on('will-navigate', (details) => details.preventDefault())
  page.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url)) openExternal(url)
    return { action: 'deny' }
  })
}
