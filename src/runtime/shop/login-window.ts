import { randomUUID } from 'node:crypto'
import { type CookieStore, copyLogin } from '../../product/login/wrenfield-login-cookies.js'
import { isWebAddress } from '../../shared/web-rules.js'
import type { NavigationDetails } from '../../shell/shell.js'
import type { Services } from '../services.js'
import { restrictPermissions } from '../views/page-permissions.js'

/**
 * Shows the shop server's own login page, with the login in `cookies`. Returns a function that closes the window;
 * `closed` is called only when the user closes it.
 */
export function openLoginWindow(
  { shell, window: parent, config }: Pick<Services, 'shell' | 'window' | 'config'>,
  { url, cookies }: { url: string; cookies: CookieStore },
  closed: (reason: Error) => void,
) {
  const size = { width: 480, height: 780 }
  const window = new shell.BaseWindow({
    ...size,
    parent,
    title: '렌필드 연결',
    autoHideMenuBar: true,
  })
  // Not the default session: that one serves local files to the app's own pages.
  const session = shell.session.fromPartition(`login-${randomUUID()}`)
  restrictPermissions(session)
  const view = new shell.WebContentsView({ webPreferences: { session } })
  const page = view.webContents
  const stayOnWeb = (details: NavigationDetails) => {
    if (!isWebAddress(details.url)) details.preventDefault()
  }
  page.on('will-navigate', stayOnWeb)
  page.on('will-redirect', stayOnWeb)
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  page.on('destroyed', () => {
    if (!window.isDestroyed()) window.close()
  })
  window.contentView.addChildView(view)
  const fill = () => {
    const { width, height } = window.getContentBounds()
    view.setBounds({ x: 0, y: 0, width, height })
  }
  fill()
  window.on('resize', fill)
  let closedByApp = false
  window.on('closed', () => {
    if (!page.isDestroyed()) page.close()
    // It fails only when the browser has exited, and the session with it.
    session.clearData().catch(() => {})
    if (!closedByApp) closed(new Error('연결 창을 닫았어요. 다시 시도할 수 있어요.'))
  })
  copyLogin(cookies, session.cookies, config.wrenfieldUrl)
    .catch((error) => console.warn('[login] 쿠키 복제 실패:', error.message))
    .then(() => page.loadURL(url))
    // The user can close a page that fails to load.
    .catch(() => {})
  return () => {
    closedByApp = true
    if (!window.isDestroyed()) window.close()
  }
}
