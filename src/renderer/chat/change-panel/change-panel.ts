/*
 * Shows a panel above the conversation with one tab for file changes and one for running commands.
 * The first request that finds a project builds it, and later ones reuse it, so its listeners are
 * added once. Events after which files may differ lead to a delayed refresh, which asks for the
 * status only while the panel is visible. Another project empties the changes pane and closes the
 * panel if there is no project any more.
 */
import './change-panel.css'
import { byId, el, label } from '../../shared/elements.js'
import { type IconName, icon } from '../../shared/icons.js'
import type { ChatPage } from '../chat-page.js'
import { createChangesPane } from './changes-pane.js'
import { createRunPane } from './run-pane.js'

type Tab = 'changes' | 'run'
/**
 * Milliseconds. Events that follow each other faster than this restart the wait and end in one
 * refresh.
 */
const REFRESH_MS = 400

function iconButton(name: IconName, text: string, onClick: () => void) {
  const button = el('button', 'button icon-only')
  label(button, text)
  button.append(icon(name))
  button.addEventListener('click', onClick)
  return button
}

/** Builds the panel, closed, above the conversation. */
function createPanel(page: ChatPage) {
  const panel = el('section')
  panel.id = 'changePanel'
  panel.ariaLabel = '개발 도구판'
  panel.hidden = true
  const changes = createChangesPane(page)
  // The command may have changed files, so its end refreshes the other pane.
  const run = createRunPane(page.agent, adeRefreshStatus)
  const tabs = { changes: el('button', 'tab', '변경 사항'), run: el('button', 'tab', '명령 실행') }
  let refreshTimer: ReturnType<typeof setTimeout> | undefined

  function adeRefreshStatus() {
    if (!panel.hidden) void changes.refresh()
  }

  function setAdeOpen(open: boolean) {
    // Moves the focus while the panel is still visible; hiding it first would lose the focus.
    if (!open && panel.contains(document.activeElement)) byId('input').focus()
    panel.hidden = !open
    adeRefreshStatus()
  }

  function setAdeTab(tab: Tab) {
    tabs.changes.ariaPressed = String(tab === 'changes')
    tabs.run.ariaPressed = String(tab === 'run')
    // The panes are hidden, not removed, so a running command goes on writing its output behind
    // the other tab.
    changes.element.hidden = tab !== 'changes'
    run.element.hidden = tab !== 'run'
    if (tab === 'run') run.focus()
  }

  function adeScheduleRefresh() {
    // Cleared even if the panel is closed by now. adeRefreshStatus checks again, since the panel
    // may also close during the wait.
    clearTimeout(refreshTimer)
    if (!panel.hidden) refreshTimer = setTimeout(adeRefreshStatus, REFRESH_MS)
  }

  tabs.changes.addEventListener('click', () => setAdeTab('changes'))
  tabs.run.addEventListener('click', () => setAdeTab('run'))
  const row = el('div', 'tabs')
  row.append(
    tabs.changes,
    tabs.run,
    changes.branchLabel,
    iconButton('reload', '새로고침', adeRefreshStatus),
    iconButton('close', '도구판 닫기', () => setAdeOpen(false)),
  )
  panel.append(row, changes.element, run.element)
  byId('notices').after(panel)

  // The user works on the same files in the terminal, in other tasks and in other programs.
  window.addEventListener('focus', adeScheduleRefresh)
  page.agent.onTaskCardVisibilityChanged(adeScheduleRefresh)
  byId('terminal').addEventListener('focusout', adeScheduleRefresh)

  // Starts from the current project, so that the next state with the same id does not clear a
  // panel that was just built.
  let projectId = page.getState()?.project.current?.id
  page.agent.onFolderFiles(adeScheduleRefresh)
  page.onState(({ project }) => {
    if (project.current?.id === projectId) return
    projectId = project.current?.id
    // A commit message or a diff of the old project must not stay under the new one.
    changes.clear()
    // For a panel that stays open this also requests the status of the new project.
    setAdeOpen(!panel.hidden && projectId !== undefined)
  })

  return { isOpen: () => !panel.hidden, setAdeOpen, setAdeTab, focus: () => tabs.changes.focus() }
}

/** Opens the change panel when the web app requests it. In a task without a project, the project menu opens instead. */
export function addChangePanel(page: ChatPage) {
  let panel: ReturnType<typeof createPanel> | undefined
  page.agent.onOpenAde(() => {
    const state = page.getState()
    // The same request closes an open panel.
    if (panel?.isOpen()) panel.setAdeOpen(false)
    else if (state?.project.current) {
      panel ??= createPanel(page)
      panel.setAdeTab('changes')
      panel.setAdeOpen(true)
      panel.focus()
    } else if (state) byId('projectBtn').click()
  })
}
