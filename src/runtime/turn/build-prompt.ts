import { convertToJpeg } from '../../base/drawing-page.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { BrowserContext } from '../../shared/browser.js'
import { fieldsOf, listOf } from '../../shared/read-value.js'
import { type Result, refuse } from '../../shared/result.js'
import type { PromptBlock } from '../../shared/sessions.js'
import type { TaskFeatures } from '../features/task-features.js'
import type { UserInput } from '../outside/user-input.js'
import { devGuide } from '../project/dev-mode.js'
import type { TaskProject } from '../project/task-project.js'
import type { Services } from '../services.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import { attachmentsFolder } from '../task-folder.js'
import { buildAttachmentBlocks } from './attachments.js'

/** One request of the user, as the chat page sent it. */
export interface PromptRequest {
  text: string
  attachments: unknown
  /** The agent is asked to read the web app's page. */
  screen: boolean
  /** The work browser's tab at the time of the request. */
  browserContext: BrowserContext | null
}

export interface PromptDependencies {
  project: TaskProject
  shop: Pick<TaskShop, 'promptNote'>
  userInput: Pick<UserInput, 'request' | 'attach'>
}

/** Describes the page on screen: a tab of the work browser replaces the web app as context. */
export function describePage(
  { browser, screen }: Pick<TaskFeatures, 'browser' | 'screen'>,
  request: Omit<PromptRequest, 'attachments'>,
): { prefix: string; directive?: string } {
  if (request.browserContext) return { prefix: browser.browserContextPrefix(request.browserContext) }
  return screen.promptContext(request)
}

/** The order of a prompt's prefixes: where the agent works, what the user sees, what was said before. */
export function createPromptBuilder(
  { shell, urlLedger, userDataDir }: Pick<Services, 'shell' | 'urlLedger' | 'userDataDir'>,
  { id, notice, features }: Pick<TaskContext, 'id' | 'notice' | 'features'>,
  { project, shop, userInput }: PromptDependencies,
) {
  return async (
    { supportsImagePrompt, prompted, resumed }: AgentSessionBase,
    request: PromptRequest,
    /** A summary of the conversation, for an agent that doesn't know it; and the hub's knowledge about the shop. */
    { resumeContext, knowledge }: { resumeContext: string; knowledge: string },
  ): Promise<Result<{ prompt: string | PromptBlock[] }>> => {
    const devProject = project.folder()
    const { prefix, directive } = describePage(features(), request)
    urlLedger.remember(request.text)
    urlLedger.remember(prefix)
    userInput.request()

    const { blocks, pictures, refusals } = await buildAttachmentBlocks(request.attachments, {
      supportsImagePrompt,
      folder: attachmentsFolder(userDataDir, id),
      convert: (picture) => convertToJpeg(shell, picture),
    })
    userInput.attach(listOf(request.attachments).map((file) => fieldsOf(file).path))
    if (refusals.length > 0) {
      const isEmpty = blocks.length === 0 && !request.text.trim()
      if (isEmpty) return refuse(`${refusals.join(' ')} 다시 첨부해 주세요.`)
      notice(`${refusals.join(' ')} 나머지만 보냈어요.`)
    }
    const withoutText = () => {
      if (blocks.length > 0) return '첨부한 파일을 봐 줘.'
      if (request.browserContext) return '지금 업무 탭을 읽어줘.'
      return directive ? '지금 화면을 읽어줘.' : ''
    }
    const text = [
      devProject && !prompted && !resumed ? `${devGuide(devProject, project.worktree)}\n\n` : '',
      prefix,
      shop.promptNote(),
      knowledge,
      resumeContext && `${resumeContext}\n\n`,
      directive ? `${directive}\n` : '',
      pictures.length > 0 && `첨부한 그림의 파일: ${JSON.stringify(pictures)}\n`,
      request.text || withoutText(),
    ]
      .filter(Boolean)
      .join('')
    return { ok: true, prompt: blocks.length > 0 ? [{ type: 'text', text }, ...blocks] : text }
  }
}
