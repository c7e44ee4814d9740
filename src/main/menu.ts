import type { MenuItem } from '../shell/shell.js'
import type { TaskRegistry } from './tasks/task-registry.js'
import type { Panels } from './window/panels.js'
import type { WindowFrame } from './window/window-frame.js'

/** The application menu. Where no menu bar shows, its shortcuts work all the same. */
export function buildMenu(
  { tasks, panels, frame }: { tasks: TaskRegistry; panels: Panels; frame: WindowFrame },
  platform = process.platform,
): MenuItem[] {
  const view: MenuItem[] = [
    {
      label: '새로고침',
      accelerator: 'CmdOrCtrl+R',
      // Another window of the app may have the keyboard.
      click: () => frame.isFocused() && tasks.activeRuntime?.reloadWeb(),
    },
    { label: '에이전트 패널', accelerator: 'CmdOrCtrl+J', click: panels.toggleDrawer },
    {
      label: '에이전트 설정…',
      accelerator: 'CmdOrCtrl+,',
      click: () => tasks.activeRuntime?.features?.setup.openSetup('settings'),
    },
    { type: 'separator' },
    { role: 'zoomIn', label: '확대' },
    { role: 'zoomOut', label: '축소' },
    { role: 'resetZoom', label: '원래 크기' },
    // The plus sign without Shift, and the keys of the number pad.
    { role: 'zoomIn', accelerator: 'CmdOrCtrl+=', visible: false },
    { role: 'zoomIn', accelerator: 'CmdOrCtrl+numadd', visible: false },
    { role: 'zoomOut', accelerator: 'CmdOrCtrl+numsub', visible: false },
    { type: 'separator' },
    { role: 'togglefullscreen', label: '전체 화면' },
  ]
  return [
    ...(platform === 'darwin' ? [{ role: 'appMenu' as const }] : []),
    { role: 'editMenu', label: '편집' },
    { label: '보기', submenu: view },
    { role: 'windowMenu', label: '창' },
  ]
}
