/*
 * Runs the server that offers the tools for the task's web page, and describes that page for
 * prompts. The server starts listening as soon as the feature is added, and requests for its entry
 * wait for that. The tools' capture also supplies the prompt's data, and is cleared and disposed
 * of from here.
 */
import { join } from 'node:path'
import { buildWebContextPrefix, isScreenSummaryPrompt } from '../../shared/web-rules.js'
import { createScreenTools, SCREEN_MCP_INSTRUCTIONS } from '../../tools/screen/screen-tools.js'
import { createScreenMcpServer } from '../../tools/server/mcp-server.js'
import type { Services } from '../services.js'
import type { ScreenFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

const SCREEN_READ_DIRECTIVE = '지금 보고 있는 렌필드 화면을 보이는 그대로 읽어줘. 수치 분석·비교는 하지 마.'

/** Lets a task's agent read and operate the task's view of the shop. */
export function addScreen(
  { shell, config, userDataDir }: Pick<Services, 'shell' | 'config' | 'userDataDir'>,
  { task, webApp, shop, cleanUp }: Pick<TaskParts, 'task' | 'webApp' | 'shop' | 'cleanUp'>,
): ScreenFeature {
  const { tools, capture, endTurn, isActing } = createScreenTools(webApp.page, {
    wrenfieldOrigin: config.wrenfieldUrl,
    workspaceDir: shop.folder,
    getOtherShop: shop.otherShop,
    onGate: ({ name }) =>
      task.notice(`에이전트가 "${name}" 버튼은 누르지 않았어요. 직접 눌러 주세요.`, shop.nextRequest()),
  })
  cleanUp.push(capture.dispose)
  const server = createScreenMcpServer({
    tools,
    instructions: SCREEN_MCP_INSTRUCTIONS,
    shell,
    version: shell.app.getVersion(),
    logFile: join(userDataDir, 'screen-mcp.log'),
  })
  // Listening is tried once. Each request for the entry waits for this promise, so after a failure
  // they all reject.
  const listening = server.listen()
  // A failure to listen is reported by the session start that requests the entry.
  const settled = listening.catch(() => {})
  // Waits until listening has succeeded or failed, so that the server isn't closed halfway through
  // its start, and a failed start doesn't make the clean-up fail too.
  cleanUp.push(() => settled.then(server.close))

  return {
    rotateSecret: server.rotateSecret,
    mcpServerEntry: () => listening.then(server.mcpServerEntry),
    promptContext({ text, screen }) {
      const path = webApp.getScreenPath()
      const isWanted = screen || isScreenSummaryPrompt(text)
      // Captured data is added only when the page should be read. Without that, a known path still
      // gives a prefix with its index lines; without a path the prefix is empty, though the
      // directive may still be set.
      const data = isWanted ? capture.promptData() : []
      return {
        prefix: path ? buildWebContextPrefix({ path }, capture.indexLines(path), data) : '',
        directive: isWanted ? SCREEN_READ_DIRECTIVE : '',
      }
    },
    clearData: capture.clear,
    endTurn,
    isActing,
  }
}
