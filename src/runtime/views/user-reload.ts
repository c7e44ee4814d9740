import { singleFlight } from '../../base/single-flight.js'
import type { ShellDialog, ShellWebContents, ShellWindow } from '../../shell/shell.js'

/**
 * Reloads the web app for the user. When a page with unsaved work prevents that, the user is asked. Any other
 * navigation away from such a page is cancelled without a question.
 */
export function createUserReload(
  page: ShellWebContents,
  window: ShellWindow,
  dialog: Pick<ShellDialog, 'showMessageBox'>,
  /** Loads the web app in a view that shows no page yet. */
  loadFirst: () => unknown,
) {
  let userReload = false
  let confirmed = false

  // Pressing twice opens one dialog.
  const ask = singleFlight(async () => {
    const { response } = await dialog.showMessageBox(window, {
      type: 'warning',
      message: '저장하지 않은 내용이 있어요',
      detail: '새로고침하면 작성 중인 내용이 사라질 수 있어요.',
      buttons: ['새로고침', '취소'],
      defaultId: 1,
      cancelId: 1,
    })
    if (response !== 0 || page.isDestroyed()) return
    confirmed = true
    page.reload()
  })

  // `will-prevent-unload` precedes its own navigation, so this is always the next one.
  page.on('did-start-navigation', () => {
    userReload = false
    confirmed = false
  })
  page.on('will-prevent-unload', (event) => {
    const [asked, answered] = [userReload, confirmed]
    userReload = false
    confirmed = false
    if (answered) event.preventDefault()
    else if (asked) ask().catch((error) => console.warn('[webview] 새로고침을 묻지 못했어요:', error.message))
  })

  return function reloadWeb() {
    if (page.isDestroyed()) return
    if (!page.getURL() || page.getURL() === 'about:blank') return void loadFirst()
    userReload = true
    page.reload()
  }
}
