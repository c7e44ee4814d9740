import { askToLeave } from '../base/ask-to-leave.js'
import type { ChildProcesses } from '../base/child-processes.js'
import { singleFlight } from '../base/single-flight.js'
import { withTimeout } from '../base/with-timeout.js'
import type { AppUpdates } from '../runtime/features/updates.js'
import { hasUnsavedWork } from '../runtime/views/unsaved-work.js'
import type { Shell } from '../shell/shell.js'
import type { TaskRegistry } from './tasks/task-registry.js'
import type { Panels } from './window/panels.js'
import { showWindow, type WindowFrame } from './window/window-frame.js'

/** Chat pages get this long to save what they hold. */
const SAVE_MS = 1_000
/** An update that can't be installed after all must not leave the app running without a window. */
const INSTALL_MS = 10_000

/** Ends the app in order, whatever triggers it: pages save, tasks close, child processes end, the app exits. */
export function connectQuit(
  shell: Shell,
  {
    frame,
    tasks,
    panels,
    updates,
  }: {
    frame: Pick<WindowFrame, 'window' | 'closePages'>
    tasks: Pick<TaskRegistry, 'runtimes' | 'closing' | 'beginClosing' | 'dispose'>
    panels: Pick<Panels, 'dispose'>
    updates: Pick<AppUpdates, 'lastStatus'>
  },
  childProcesses: Pick<ChildProcesses, 'endAll'>,
  { isSignalled, platform = process.platform }: { isSignalled(): boolean; platform?: NodeJS.Platform },
) {
  const { window } = frame
  let pages: 'open' | 'saving' | 'saved' = 'open'
  let childrenEnded = false
  let isEnding = false
  const isInstalling = () => updates.lastStatus()?.phase === 'installing'
  /** Signals, updates and the end of the system's session quit the app without a question. */
  const isQuitting = () => isEnding || isInstalling()

  // Pressing twice opens one dialog.
  const mayClose = singleFlight(async () => {
    const inUse = [...tasks.runtimes].flatMap((runtime) => runtime.pagesInUse())
    const answers = await Promise.all(inUse.map(hasUnsavedWork))
    if (!answers.includes(true) || isQuitting()) return true
    // The Dock also quits an app that is hidden or minimised, and the question would be hidden with its window.
    showWindow(window)
    const detail = '앱을 끝내면 작성 중인 내용이 사라질 수 있어요.'
    return askToLeave(shell.dialog, window, { detail, leave: '끝내기' })
  })

  async function save() {
    pages = 'saving'
    // Not awaited, since card events may be lost. They are sent while the pages save.
    for (const runtime of tasks.runtimes) void runtime.features?.taskCards.flushTaskCards()
    const saves = Promise.allSettled([...tasks.runtimes].map((runtime) => runtime.save()))
    await withTimeout(saves, SAVE_MS, '채팅 화면이 제때 저장하지 않았어요.').catch((error) =>
      console.warn('[quit]', error.message),
    )
    pages = 'saved'
    if (!window.isDestroyed()) window.close()
  }

  window.on('close', (event) => {
    if (pages === 'saved') return
    event.preventDefault()
    if (pages === 'saving') return
    const leave = () => {
      tasks.beginClosing()
      if (pages === 'open') void save()
    }
    if (isQuitting()) leave()
    else void mayClose().then((isAllowed) => isAllowed && leave(), leave)
  })
  window.on('session-end', () => {
    tasks.beginClosing()
    for (const runtime of tasks.runtimes) {
      void runtime.features?.browser.saveCookies()
      void runtime.save()
    }
  })
  window.on('closed', () => {
    tasks.beginClosing()
    panels.dispose()
    tasks.dispose()
    frame.closePages()
  })
  shell.app.on('second-instance', () => {
    if (!tasks.closing) showWindow(window)
    // The user has started the app while it was ending. Without its package, this run belongs to a terminal.
    else if (shell.app.isPackaged) shell.app.relaunch()
  })
  shell.app.on('window-all-closed', () => {
    // The updater ends the app itself. Ended before, it would not start again.
    if (isInstalling()) setTimeout(() => shell.app.quit(), INSTALL_MS)
    else shell.app.quit()
  })
  shell.app.on('before-quit', (event) => {
    // The window closes first, after its pages have saved.
    if (!window.isDestroyed()) {
      // On a Mac this is also the Dock, ⌘Tab or a log-off, and there the user is asked.
      if (platform === 'darwin' && !isSignalled()) return
      isEnding = true
      return tasks.beginClosing()
    }
    if (childrenEnded) return
    event.preventDefault()
    childProcesses
      .endAll()
      .catch((error) => console.warn('[quit] 하위 프로세스를 끝내지 못했어요:', error.message))
      .finally(() => {
        childrenEnded = true
        shell.app.quit()
      })
  })
}
