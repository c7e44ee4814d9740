import { basename } from 'node:path'
import { messageOf } from '../shared/message-of.js'
import type { ShellDialog, ShellDownload, ShellSession, ShellWebContents, ShellWindow } from '../shell/shell.js'

const guarded = new WeakSet<ShellSession>()

/** A button of a shop may download a file for each market, one after the other. */
const MOST_DIALOGS = 10

/** The files of a page for which the user is being asked where to save them. */
const asked = new WeakMap<ShellWebContents, Set<ShellDownload>>()
/** Pages of which she has declined a file, and that nobody has used since. */
const declined = new WeakSet<ShellWebContents>()
/** Windows that were opened for an address and have shown no page yet. They never will if it is a file. */
export const emptyWindows = new WeakSet<ShellWebContents>()

/** For the agent's use of a page, which the platform may not report. */
export const allowDownloads = (page: ShellWebContents) => declined.delete(page)

function filesOf(page: ShellWebContents) {
  const known = asked.get(page)
  if (known) return known
  const files = new Set<ShellDownload>()
  asked.set(page, files)
  page.on('before-mouse-event', (_event, { type }) => type === 'mouseDown' && allowDownloads(page))
  page.on('before-input-event', (_event, { type }) => type === 'keyDown' && allowDownloads(page))
  return files
}

/**
 * Limits the downloads for which a page asks at the same time, and lets it ask for no other once the user has declined
 * one: a page that starts downloads without end would otherwise cover the window with save dialogs. Reports those that
 * break off: the platform drops them silently, and the user would look for a file that isn't there.
 */
export function guardDownloads(
  session: ShellSession,
  window: ShellWindow,
  dialog: Pick<ShellDialog, 'showMessageBox'>,
) {
  // Tasks can share a session.
  if (guarded.has(session)) return
  guarded.add(session)

  function reportFailure(path: string) {
    const message = `${basename(path)} 파일을 내려받지 못했어요`
    const detail = '인터넷 연결과 디스크의 남은 공간을 확인한 뒤 다시 내려받아 주세요.'
    dialog
      .showMessageBox(window, { type: 'warning', message, detail, buttons: ['확인'] })
      .catch((error) => console.warn('[download] 실패를 알리지 못했어요:', messageOf(error)))
  }

  session.on('will-download', (event, item, page) => {
    const files = filesOf(page)
    const open = [...files].filter((one) => !one.getSavePath())
    if (declined.has(page) || open.length >= MOST_DIALOGS) return event.preventDefault()
    files.add(item)
    // One that breaks off is done only when it is cancelled, which can't happen during the event.
    item.on('updated', (_event, state) => state === 'interrupted' && setImmediate(() => item.cancel()))
    item.once('done', (_event, state) => {
      files.delete(item)
      if (state === 'completed' && emptyWindows.has(page) && !page.isDestroyed() && !page.isLoading()) page.close()
      if (state === 'cancelled' && !item.getSavePath()) declined.add(page)
      if (state !== 'completed' && item.getSavePath() && !window.isDestroyed()) reportFailure(item.getSavePath())
    })
  })
}
