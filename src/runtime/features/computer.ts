/*
 * Gives a task's sessions a server with the computer tools, and withdraws it when the setting goes
 * off. The holder gets both a way to build the server and a test of whether it is still wanted. A
 * session start asks for the server's entry, and gets it only after the conversation has been
 * marked private. Closing the server and replacing the session belong together, since a running
 * session has already been given the entry.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Diagnostics } from '../../setup/diagnostics/diagnostics.js'
import { messageOf } from '../../shared/message-of.js'
import { supportsComputerUse } from '../../tools/computer/computer-gate.js'
import { createComputerServerHolder } from '../../tools/computer/computer-server.js'
import { COMPUTER_MCP_INSTRUCTIONS } from '../../tools/computer/computer-texts.js'
import { buildComputerTools } from '../../tools/computer/computer-tools.js'
import { createMacComputerDriver } from '../../tools/computer/mac-driver.js'
import { createScreenMcpServer } from '../../tools/server/mcp-server.js'
import type { Services } from '../services.js'
import { taskFolder } from '../task-folder.js'
import type { ComputerFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** The app-wide setting. */
export interface ComputerUse {
  platform: NodeJS.Platform
  isEnabled(): boolean
  setEnabled(value: unknown): void
}

const START_FAILED =
  '컴퓨터 도구를 시작하지 못해 이번 대화에서는 사용할 수 없어요. 다른 도구와 대화는 계속 사용할 수 있어요.'
const MARK_FAILED =
  '개인정보 보호 기록을 저장하지 못해 이번 대화에서는 컴퓨터 도구를 사용할 수 없어요. 다른 도구와 대화는 계속 사용할 수 있어요.'

/** Offers a task's sessions the computer tools while the setting is on. Their failure never blocks a session. */
export function addComputer(
  { shell, userDataDir }: Pick<Services, 'shell' | 'userDataDir'>,
  { task, sessions, cleanUp }: Pick<TaskParts, 'task' | 'sessions' | 'cleanUp'>,
  { platform, isEnabled }: ComputerUse,
  diagnostics: Pick<Diagnostics, 'markPrivateConversation'>,
): ComputerFeature {
  const folder = taskFolder(userDataDir, task.id)
  const supported = supportsComputerUse(platform)
  task.state.set({ computerUse: { supported, enabled: isEnabled() } })

  const makeServer = () =>
    createScreenMcpServer({
      name: 'wrenfield-computer',
      version: shell.app.getVersion(),
      instructions: COMPUTER_MCP_INSTRUCTIONS,
      shell,
      tools: buildComputerTools({
        driver: createMacComputerDriver({ shell, workspaceDir: folder }),
        platform,
        isEnabled,
        onFocusChange: ({ name }) =>
          task.turnNotice(`에이전트가 ${name} 앱을 다루고 있어요. 멈추려면 중지를 누르세요.`),
      }),
    })
  // Evaluated anew at each call, since the task can close and the setting can change while a
  // server starts. Only `supported` is fixed, as the platform doesn't change.
  const isWanted = () => !task.closed && supported && isEnabled()
  const { ensureComputerMcp, closeComputerMcp, rotateSecret, cancelPending } = createComputerServerHolder(
    makeServer,
    isWanted,
  )
  cleanUp.push(closeComputerMcp)

  return {
    rotateSecret,
    cancelPending,

    beginTurn() {
      // The folder may not exist yet, and readdirSync would throw. Names are sorted as text and
      // all but the last are deleted: of three pictures two go, while with one or none the slice
      // is empty and nothing is deleted.
      const names = existsSync(folder) ? readdirSync(folder).filter((name) => /^computer-.+\.png$/.test(name)) : []
      // Named by their time. The user may still ask for something with the last one.
      for (const name of names.sort().slice(0, -1)) rmSync(join(folder, name), { force: true })
    },

    async mcpServerEntry(isCurrent) {
      // Names the step under way, so that the catch below can tell the user what went wrong: it is
      // replaced just before the mark is written.
      let failure = START_FAILED
      try {
        const server = await ensureComputerMcp()
        // A newer start, a closed task or a changed setting may have overtaken the wait. This is
        // checked before the mark, so that a start that gets no tools doesn't make the
        // conversation private.
        if (!server || !isCurrent() || !isWanted()) return null
        failure = MARK_FAILED
        // Other apps' content must never reach the diagnostics: without the mark there are no tools.
        diagnostics.markPrivateConversation(task.id)
        return server.mcpServerEntry()
      } catch (error) {
        console.warn('[computer] 도구 없이 시작해요:', messageOf(error))
        // A start that was overtaken stays silent: its failure no longer concerns the session that
        // the user sees.
        if (isCurrent()) task.notice(failure)
        return null
      }
    },

    onComputerUseChanged(enabled) {
      if (task.closed) return
      task.state.set({ computerUse: { supported, enabled } })
      if (enabled) return
      closeComputerMcp()
      sessions.invalidateCurrentSession()
      void sessions.continueSession()
    },
  }
}
