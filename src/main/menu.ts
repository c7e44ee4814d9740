import type { MenuItem } from '../shell/shell.js'
import type { TaskRegistry } from './tasks/task-registry.js'
import { EDIT_MENU, type Pages, SEPARATOR } from './window/pages.js'
import type { Panels } from './window/panels.js'
import type { WindowFrame } from './window/window-frame.js'

// Each item has a label of its own, since the platform's default ones are English.
const APP_MENU: MenuItem[] = [
  { role: 'about', label: '렌필드 정보' },
  SEPARATOR,
  { role: 'services', label: '서비스' },
  SEPARATOR,
  { role: 'hide', label: '렌필드 가리기' },
  { role: 'hideOthers', label: '기타 가리기' },
  { role: 'unhide', label: '모두 보기' },
  SEPARATOR,
]

function windowMenu(platform: NodeJS.Platform, quit: MenuItem): MenuItem[] {
  const minimize: MenuItem = { role: 'minimize', label: '최소화' }
  if (platform === 'darwin') {
    return [minimize, { role: 'zoom', label: '확대/축소' }, SEPARATOR, { role: 'front', label: '모두 앞으로 가져오기' }]
  }
  return [platform === 'win32' ? minimize : { role: 'togglefullscreen', label: '전체 화면' }, SEPARATOR, quit]
}

/** The application menu. Its shortcuts also work where no menu bar is visible. */
export function buildMenu(
  { tasks, panels, frame, pages }: { tasks: TaskRegistry; panels: Panels; frame: WindowFrame; pages: Pages },
  platform = process.platform,
): MenuItem[] {
  const zoomIn = () => pages.zoom(1)
  const zoomOut = () => pages.zoom(-1)
  const view: MenuItem[] = [
    {
      label: '새로고침',
      accelerator: 'CmdOrCtrl+R',
      // Another window of the app may have the focus.
      click: () => frame.isFocused() && tasks.activeRuntime?.reloadWeb(),
    },
    { label: '에이전트 패널', accelerator: 'CmdOrCtrl+J', click: panels.toggleDrawer },
    {
      label: '에이전트 설정…',
      accelerator: 'CmdOrCtrl+,',
      click: () => tasks.activeRuntime?.features?.setup.openSetup('settings'),
    },
    SEPARATOR,
    // The platform moves the focus within a page only.
    { label: '다음 영역으로', accelerator: 'F6', click: () => panels.focusNext(1) },
    { label: '이전 영역으로', accelerator: 'Shift+F6', click: () => panels.focusNext(-1) },
    SEPARATOR,
    { label: '확대', accelerator: 'CmdOrCtrl+Plus', click: zoomIn },
    { label: '축소', accelerator: 'CmdOrCtrl+-', click: zoomOut },
    { label: '원래 크기', accelerator: 'CmdOrCtrl+0', click: () => pages.zoom(0) },
    // The plus sign without Shift, and the keys of the number pad.
    { label: '확대', accelerator: 'CmdOrCtrl+=', visible: false, click: zoomIn },
    { label: '확대', accelerator: 'CmdOrCtrl+numadd', visible: false, click: zoomIn },
    { label: '축소', accelerator: 'CmdOrCtrl+numsub', visible: false, click: zoomOut },
    SEPARATOR,
    { role: 'togglefullscreen', label: '전체 화면' },
  ]
  // Unlike the role, it asks about unsaved work first.
  const quit: MenuItem = {
    label: platform === 'darwin' ? '렌필드 종료' : '끝내기',
    accelerator: 'CmdOrCtrl+Q',
    // A Mac shows the menu until the app has ended.
    click: () => !frame.window.isDestroyed() && frame.window.close(),
  }
  return [
    ...(platform === 'darwin' ? [{ role: 'appMenu' as const, submenu: [...APP_MENU, quit] }] : []),
    { role: 'editMenu', label: '편집', submenu: EDIT_MENU },
    { label: '보기', submenu: view },
    { role: 'windowMenu', label: '창', submenu: windowMenu(platform, quit) },
  ]
}
