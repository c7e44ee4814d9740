import { join } from 'node:path'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { BrowserContext } from '../../shared/browser.js'
import { MAX_ATTACHMENTS } from '../../shared/media-rules.js'
import type { PromptBlock } from '../../shared/sessions.js'
import { devGuide } from '../project/dev-mode.js'
import type { TaskProject } from '../project/task-project.js'
import type { Services } from '../services.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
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
}

/** Nothing is left to send. The message is meant for the user. */
export class EmptyRequest extends Error {}

/** The order of a prompt's prefixes: where the agent works, what the user sees, what was said before. */
export function createPromptBuilder(
  { urlLedger, userDataDir }: Pick<Services, 'urlLedger' | 'userDataDir'>,
  { notice, features }: Pick<TaskContext, 'notice' | 'features'>,
  { project, shop }: PromptDependencies,
) {
  const folder = join(userDataDir, 'attachments')

  /** A tab of the work browser replaces the web app as context. */
  function pageContext(request: PromptRequest): { prefix: string; directive?: string } {
    const { browser, screen } = features()
    if (request.browserContext) return { prefix: browser.browserContextPrefix(request.browserContext) }
    return screen.promptContext(request)
  }

  return async (
    { supportsImagePrompt, prompted, resumed }: AgentSessionBase,
    request: PromptRequest,
    /** A summary of the conversation, for an agent that doesn't know it; and the hub's knowledge about the shop. */
    { resumeContext, knowledge }: { resumeContext: string; knowledge: string },
  ): Promise<string | PromptBlock[]> => {
    const devProject = project.folder()
    const { prefix, directive } = pageContext(request)
    urlLedger.remember(request.text)
    urlLedger.remember(prefix)

    const { blocks, dropped } = await buildAttachmentBlocks(request.attachments, { supportsImagePrompt, folder })
    if (dropped.length > 0) {
      const names = dropped.join(', ')
      if (blocks.length === 0 && !request.text && !request.browserContext && !directive) {
        throw new EmptyRequest(`첨부를 보내지 못했어요: ${names}. 옮기거나 지운 파일이면 다시 첨부해 주세요.`)
      }
      notice(
        `빼고 보낸 첨부가 있어요: ${names}. 옮기거나 지운 파일, 그림이 아닌 붙여넣기, ${MAX_ATTACHMENTS}개를 넘는 첨부는 보낼 수 없어요.`,
      )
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
      request.text || withoutText(),
    ].join('')
    return blocks.length > 0 ? [{ type: 'text', text }, ...blocks] : text
  }
}
