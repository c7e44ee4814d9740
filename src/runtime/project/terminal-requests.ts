/*
 * Connects the chat page's terminal view with one pseudo-terminal. Shell output passes through the
 * output flow to the page as `agent.onTermData`, and the flow can pause or resume the terminal. In
 * the other direction, the page's requests carry input, focus, size and drawn counts. Opening
 * starts the shell in the project's folder, or attaches to the one that is already running.
 */
import { createOutputFlow } from '../../ade/output-flow.js'
import { spawnPseudoTerminal } from '../../ade/pseudo-terminal.js'
import { createTerminal } from '../../ade/terminal-session.js'
import { singleFlight } from '../../base/single-flight.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { refuse } from '../../shared/result.js'
import type { TaskParts } from '../features/task-parts.js'
import type { Services } from '../services.js'
import { prepareMarketingWorkspace } from './marketing-workspace.js'
import type { ProjectFolder } from './task-project.js'

/** Connects the chat page's terminal with the task's one shell. */
export function handleTerminalRequests(
  services: Pick<Services, 'shell'>,
  { task, requests, chat, shop }: Pick<TaskParts, 'task' | 'requests' | 'chat' | 'shop'>,
  effectiveProject: () => Promise<ProjectFolder | null>,
  { platform } = process,
) {
  // These callbacks name `terminal`, which is declared below, so the flow must not call them
  // before that line has run.
  const flow = createOutputFlow({
    send: (text) => task.sendToChat('agent.onTermData', text),
    pause: (): void => terminal.pause(),
    resume: (): void => terminal.resume(),
  })
  const terminal = createTerminal({ spawn: spawnPseudoTerminal, onData: flow.push, onExit: reportExit })
  // Elsewhere the shell's own keys, such as Ctrl+R and Ctrl+J, are also those of the menu.
  const takeShortcuts = (taken: boolean) => platform !== 'darwin' && chat.page.setIgnoreMenuShortcuts(taken)
  // A newly loaded page has not reported focus yet, so the menu gets its shortcuts back until
  // `agent.termFocus` arrives.
  chat.page.on('did-finish-load', () => {
    flow.reset()
    takeShortcuts(false)
  })

  // Flushing first puts the shell's last output on the page before the exit message.
  function reportExit(reason: number | 'folder-changed' | null) {
    flow.flush()
    task.sendToChat('agent.onTermExit', reason)
  }

  const start = singleFlight(async ({ cols, rows }: Record<string, unknown>) => {
    try {
      const folder = await effectiveProject()
      // The marketing workspace is prepared only when there is no project path, as `??` skips its
      // right side otherwise.
      return terminal.open({ cwd: folder?.path ?? prepareMarketingWorkspace(services, shop.workspace()), cols, rows })
    } catch (error) {
      return refuse(messageOf(error))
    }
  })

  requests.handle('agent.termOpen', async (_event, size) => {
    // Output that the replay already holds must not be sent again.
    flow.flush()
    // A running shell gets no size here; later sizes arrive through `agent.termResize`.
    const answer = await (terminal.running ? terminal.open({}) : start(fieldsOf(size)))
    return answer.ok ? { ...answer, isReadAloud: services.shell.app.isAccessibilitySupportEnabled() } : answer
  })
  requests.on('agent.termInput', (_event, data) => void terminal.write(data))
  requests.on('agent.termFocus', (_event, focused) => void takeShortcuts(focused === true))
  requests.on('agent.termResize', (_event, cols, rows) => void terminal.resize(cols, rows))
  // A count that is not a number, such as 'abc', becomes NaN and then 0.
  requests.on('agent.termDrawn', (_event, count) => flow.drawn(Number(count) || 0))
  requests.handle('agent.termKill', () => {
    terminal.kill()
    return { ok: true }
  })

  return {
    closeForFolderChange() {
      if (!terminal.running) return
      terminal.kill()
      reportExit('folder-changed')
    },
    dispose: terminal.kill,
  }
}
