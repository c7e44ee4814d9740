import type { ShellDownload, ShellSession, ShellWebContents } from '../shell/shell.js'

const limited = new WeakSet<ShellSession>()

interface PageDownloads {
  /** The user is being asked where to save it. */
  asked: ShellDownload | null
  /** She has declined one, and has not used the page since. */
  isDeclined: boolean
}

/**
 * Lets each page ask for one download at a time, and for no other once the user has declined one: a page that starts
 * downloads without end would otherwise cover the window with save dialogs.
 */
export function limitDownloads(session: ShellSession) {
  // Tasks can share a session.
  if (limited.has(session)) return
  limited.add(session)
  const pages = new WeakMap<ShellWebContents, PageDownloads>()

  function downloadsOf(page: ShellWebContents) {
    const known = pages.get(page)
    if (known) return known
    const downloads: PageDownloads = { asked: null, isDeclined: false }
    pages.set(page, downloads)
    const allow = () => {
      downloads.isDeclined = false
    }
    page.on('before-mouse-event', (_event, { type }) => type === 'mouseDown' && allow())
    page.on('before-input-event', (_event, { type }) => type === 'keyDown' && allow())
    return downloads
  }

  session.on('will-download', (event, item, page) => {
    const downloads = downloadsOf(page)
    if (downloads.isDeclined || (downloads.asked && !downloads.asked.getSavePath())) return event.preventDefault()
    downloads.asked = item
    item.once('done', (_event, state) => {
      if (downloads.asked === item) downloads.asked = null
      if (state === 'cancelled' && !item.getSavePath()) downloads.isDeclined = true
    })
  })
}
