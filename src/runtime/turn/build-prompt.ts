import { join } from 'node:path'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { MAX_ATTACHMENTS } from '../../shared/media-rules.js'
import type { PromptBlock } from '../../shared/sessions.js'
import { buildWebContextPrefix } from '../../shared/web-rules.js'
import type { AppContext } from '../app-context.js'
import { devGuide } from '../dev-mode.js'
import type { TaskContext } from '../task-context.js'
import type { TaskProject } from '../task-project.js'
import type { TaskShop } from '../task-shop.js'
import { buildAttachmentBlocks } from './attachments.js'

export interface PromptSurroundings {
  project: TaskProject
  shop: Pick<TaskShop, 'otherShop'>
  /** Where the user is in the shop's web app; null while that isn't known. */
  screenPath(): string | null
}

/** Otherwise the user would take an answer for one about the shop on the screen. */
function shopNote(other: ReturnType<TaskShop['otherShop']>) {
  if (!other) return ''
  const [own, shown] = [other.own, other.shown].map((name) => JSON.stringify(name))
  return `[이 대화의 쇼핑몰: ${own}. 화면에 열린 쇼핑몰: ${shown}. 도구는 이 대화의 쇼핑몰에서만 실행되므로 답할 때 어느 쇼핑몰의 일인지 밝힌다.]\n`
}

/** Puts together what goes to the agent: where it works, what the user sees, what was said before, and the request. */
export function createPromptBuilder(
  { urlLedger, userDataDir }: Pick<AppContext, 'urlLedger' | 'userDataDir'>,
  { notice }: Pick<TaskContext, 'notice'>,
  { project, shop, screenPath }: PromptSurroundings,
) {
  const folder = join(userDataDir, 'attachments')

  return async (
    { supportsImagePrompt, prompted, resumed }: AgentSessionBase,
    {
      text,
      attachments,
      earlier,
      knowledge,
    }: {
      text: string
      attachments: unknown
      /** What was said before, for an agent that doesn't know it. */
      earlier: string
      /** What is known of the shop. */
      knowledge: string
    },
  ): Promise<string | PromptBlock[]> => {
    const devProject = project.folder()
    const guide = devProject && !prompted && !resumed ? `${devGuide(devProject)}\n\n` : ''
    const path = screenPath()
    const screen = path ? buildWebContextPrefix({ path }) : ''
    urlLedger.remember(text)
    urlLedger.remember(screen)

    const { blocks, dropped } = await buildAttachmentBlocks(attachments, { supportsImagePrompt, folder })
    if (dropped > 0) {
      notice(`첨부 ${dropped}개는 보내지 못했어요. 한 번에 ${MAX_ATTACHMENTS}개까지, 그림이 아닌 붙여넣기는 뺐어요.`)
    }
    const request = text || (blocks.length > 0 ? '첨부한 파일을 봐 줘.' : '')
    const prompt = `${guide}${screen}${shopNote(shop.otherShop())}${knowledge}${earlier && `${earlier}\n\n`}${request}`
    return blocks.length > 0 ? [{ type: 'text', text: prompt }, ...blocks] : prompt
  }
}
