import type { Services } from '../../runtime/services.js'
import { clampPanelWidth, clampTaskRailWidth } from '../../runtime/ui-state.js'
import { messageOf } from '../../shared/message-of.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import { createDrawerTransition, FRAME_MS } from './drawer-transition.js'
import { layoutWindow, panelMax, taskRailMax } from './geometry.js'
import { focusControl } from './pages.js'
import type { WindowFrame } from './window-frame.js'

/** How far an arrow key moves an edge. */
const KEY_STEPS: Partial<Record<string, number>> = { left: -24, right: 24 }

/** Follows the cursor while a page holds a resize handle: the cursor may be over other views meanwhile. */
function createDrag(step: () => void, onEnd: () => void) {
  let timer: NodeJS.Timeout | null = null
  return {
    start() {
      timer ??= setInterval(step, FRAME_MS)
    },
    end({ save = true } = {}) {
      if (!timer) return
      clearInterval(timer)
      timer = null
      if (save) onEnd()
    },
  }
}

/** Lays out the main window, and opens, closes and resizes the chat panel and the task rail. */
export function createPanels(
  { shell, uiState, bridge }: Pick<Services, 'shell' | 'uiState' | 'bridge'>,
  frame: WindowFrame,
  tasks: Pick<TaskRegistry, 'activeRuntime' | 'broadcast'>,
) {
  const { window, titleBar, rail } = frame
  let drawerOpen = true
  let panelWidth = uiState.panelWidth()
  /** Less than the chosen width in a narrow window. */
  let shownPanelWidth = panelWidth
  let taskRailOpen = uiState.taskRailOpen()
  let taskRailWidth = uiState.taskRailWidth()
  const transition = createDrawerTransition(() => layout())
  let onRailClosed = () => {}

  /** From the top left on, as the eye reads them. The chat gets its message box. */
  function areas() {
    const task = tasks.activeRuntime
    const pageAreas = [
      frame.pages.titleBar,
      ...(rail.getVisible() ? [frame.pages.rail] : []),
      ...(task?.webPages() ?? []),
    ].map((page) => ({ page, focus: () => focusControl(page) }))
    const chat = drawerOpen && task?.chatPage
    return [...pageAreas, ...(chat ? [{ page: chat, focus: task.focusChat }] : [])]
  }

  const save = (what: string, write: () => void) => {
    try {
      write()
    } catch (error) {
      console.warn(`[tasks] ${what} 저장하지 못했어요:`, messageOf(error))
    }
  }

  function layout() {
    if (window.isDestroyed()) return
    const places = layoutWindow(window.getContentBounds(), {
      railOpen: taskRailOpen,
      railWidth: taskRailWidth,
      panelWidth,
      progress: transition.value,
    })
    shownPanelWidth = places.chat.width
    titleBar.setBounds(places.titleBar)
    rail.setBounds(places.rail)
    rail.setVisible(places.rail.width > 0)
    tasks.activeRuntime?.layout(places)
  }

  function setRailWidth(wanted: number) {
    const width = clampTaskRailWidth(wanted, taskRailMax(window.getContentBounds().width))
    if (width === taskRailWidth) return
    taskRailWidth = width
    layout()
  }
  const saveRailWidth = () => save('레일 폭을', () => uiState.setTaskRailWidth(taskRailWidth))

  function setPanelWidth(wanted: number) {
    const railWidth = rail.getVisible() ? rail.getBounds().width : 0
    const width = clampPanelWidth(wanted, panelMax(window.getContentBounds().width, railWidth))
    if (width === panelWidth) return
    panelWidth = width
    layout()
  }
  const savePanelWidth = () => save('패널 폭을', () => uiState.setPanelWidth(panelWidth))

  const railDrag = createDrag(() => {
    if (window.isDestroyed()) return railDrag.end({ save: false })
    setRailWidth(shell.screen.getCursorScreenPoint().x - window.getContentBounds().x)
  }, saveRailWidth)

  const panelDrag = createDrag(() => {
    if (window.isDestroyed()) return panelDrag.end({ save: false })
    const content = window.getContentBounds()
    setPanelWidth(content.x + content.width - shell.screen.getCursorScreenPoint().x)
  }, savePanelWidth)

  function setDrawer(open: boolean) {
    drawerOpen = open
    if (!open) panelDrag.end()
    transition.set(open, shell.systemPreferences.getAnimationSettings().shouldRenderRichAnimation)
    tasks.broadcast('agent.onDrawer', { open })
    if (open) tasks.activeRuntime?.seen()
  }

  function toggleDrawer() {
    const task = tasks.activeRuntime
    const leavesChat = drawerOpen && task?.chatPage?.isFocused()
    setDrawer(!drawerOpen)
    if (drawerOpen) task?.focusChat()
    // A hidden page would keep the keyboard.
    else if (leavesChat) task?.webPages().at(-1)?.focus()
  }

  function setTaskRail(open: boolean) {
    taskRailOpen = open
    if (!open) {
      railDrag.end()
      onRailClosed()
    }
    save('레일 상태를', () => uiState.setTaskRailOpen(open))
    tasks.broadcast('agent.onTaskRail', { open })
    layout()
  }

  bridge.on('agent.toggleDrawer', toggleDrawer)
  bridge.on('agent.toggleTaskRail', () => setTaskRail(!taskRailOpen))
  bridge.on('agent.resizeDrawer', (_event, phase) => {
    const canResize = drawerOpen && transition.value === 1
    if (phase === 'start' && canResize) panelDrag.start()
    else panelDrag.end()
    const step = KEY_STEPS[String(phase)]
    if (!step || !canResize) return
    setPanelWidth(shownPanelWidth - step)
    savePanelWidth()
  })
  bridge.on('agent.resizeTaskRail', (_event, phase) => {
    if (phase === 'start' && taskRailOpen) railDrag.start()
    else railDrag.end()
    const step = KEY_STEPS[String(phase)]
    if (!step || !taskRailOpen) return
    setRailWidth(rail.getBounds().width + step)
    saveRailWidth()
  })
  window.on('resize', layout)
  window.on('blur', () => {
    railDrag.end()
    panelDrag.end()
  })

  return {
    layout,
    setDrawer,
    toggleDrawer,
    isDrawerOpen: () => drawerOpen,
    /** Moves the keyboard focus to the next area of the window (1), or to the one before (-1). */
    focusNext(step: 1 | -1) {
      if (!frame.isFocused()) return
      const all = areas()
      const current = all.findIndex(({ page }) => page.isFocused())
      // Without a current one it begins at either end.
      const next = current < 0 && step < 0 ? -1 : (current + step) % all.length
      all.at(next)?.focus()
    },
    /** Sends the pages which panels are open, for one that has just loaded. */
    sendPanelState() {
      tasks.broadcast('agent.onDrawer', { open: drawerOpen })
      tasks.broadcast('agent.onTaskRail', { open: taskRailOpen })
    },
    /** `listener` closes what belongs to the rail, such as the usage card. */
    onRailClosed(listener: () => void) {
      onRailClosed = listener
    },
    dispose() {
      transition.dispose()
      railDrag.end()
      panelDrag.end()
    },
  }
}

export type Panels = ReturnType<typeof createPanels>
