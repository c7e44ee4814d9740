import type { AskRequest, AskResponse, PendingToolCall } from '../../shared/sessions.js'
import { askPermission } from '../permission-card.js'
import { commandOf } from '../project/dev-mode.js'
import { foreignTool, type Place, questionFor, subjectOf } from './ask-rules.js'

const WHY = '이 대화에서 바깥 페이지를 읽어서 확인해요.'
export const REFUSED =
  '사용자가 허용하지 않았어요. 다른 방법으로 같은 일을 하지 말고, 필요하면 본문에서 이유를 설명하세요.'

const ADDRESS = /\bhttps?:\/\/[^\s"'`<>|;)]+/gi
/** A command that sends a file, as the shop's tools hand them out for creatives, brings no page. */
const SENDS_FILE = /\s(-T|--upload-file)[\s=]/

interface OutsideReadingOptions {
  /** The conversation's flag, which never goes back. */
  conversation: { readOutside(): boolean; noteOutsideReading(): void }
  /** Null while the task works in a project, which has a policy of its own. */
  place(): Place | null
  /** Whether a page is the shop's own. */
  isOwnPage(url: string): boolean
  askUser(request: AskRequest, signal?: AbortSignal): Promise<AskResponse | null>
  /** Called when the conversation has read something from outside for the first time. */
  onFirst(): void
}

/**
 * Remembers whether a conversation has read what strangers may have written, and from then on has the user decide on
 * what could do harm: such a text may hold orders, and a model may obey them.
 */
export function createOutsideReading(options: OutsideReadingOptions) {
  const { conversation, place, isOwnPage, askUser, onFirst } = options

  function note() {
    if (conversation.readOutside()) return
    conversation.noteOutsideReading()
    onFirst()
  }

  function notePage(url: string) {
    if (/^https?:/i.test(url) && !isOwnPage(url)) note()
  }

  /** Called with each call before its result reaches the agent. */
  function observe(call: PendingToolCall) {
    if (call.kind === 'fetch' || foreignTool(call) !== null) note()
    if (call.kind !== 'execute') return
    const command = commandOf(call)
    if (!SENDS_FILE.test(command)) for (const [address] of command.matchAll(ADDRESS)) notePage(address)
  }

  function questionOf(call: PendingToolCall): string | null {
    const where = conversation.readOutside() ? place() : null
    return where && questionFor(call, where)
  }

  async function allows(call: PendingToolCall, signal?: AbortSignal): Promise<boolean> {
    observe(call)
    const question = questionOf(call)
    if (question === null) return true
    return askPermission((request) => askUser(request, signal), `${WHY}\n${question}`, subjectOf(call))
  }

  return {
    notePage,

    /** Whether the agent has to ask for this call, whatever its own settings allow. */
    mustAsk(call: PendingToolCall): boolean {
      observe(call)
      return questionOf(call) !== null
    },
    /** Resolves at once, unless the user has to decide. */
    allows,
  }
}

export type OutsideReading = ReturnType<typeof createOutsideReading>
