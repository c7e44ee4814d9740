import type { Services } from '../services.js'

/** Shows the shop server's own page for a login. Answers the way to close it; `closed` hears only of the user's closing. */
export function openLoginWindow(
  { shell, window: parent }: Pick<Services, 'shell' | 'window'>,
  url: string,
  closed: (reason: Error) => void,
) {
  const size = { width: 480, height: 780 }
  const window = new shell.BaseWindow({
    ...size,
    parent,
    title: '렌필드 연결',
    autoHideMenuBar: true,
  })
  const view = new shell.WebContentsView()
  const page = view.webContents
  window.contentView.addChildView(view)
  const fill = () => {
    const { width, height } = window.getContentBounds()
    view.setBounds({ x: 0, y: 0, width, height })
  }
  fill()
  window.on('resize', fill)
  let isOurs = false
  window.on('closed', () => {
    if (!page.isDestroyed()) page.close()
    if (!isOurs) closed(new Error('연결 창을 닫았어요. 다시 시도할 수 있어요.'))
  })
  // What fails to load can be closed by the user.
  page.loadURL(url).catch(() => {})
  return () => {
    isOurs = true
    if (!window.isDestroyed()) window.close()
  }
}
