import type { CallWords } from '../../product/proxy/call-words.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { AskRequest, AskResponse, PendingToolCall } from '../../shared/sessions.js'
import { askPermission } from '../permission-card.js'
import { commandOf } from '../tool-call.js'
import { foreignTool, type Place, placeOf, questionFor, shopCall } from './ask-rules.js'
import { filesIn, subjectOf } from './card-text.js'
import { creativeOf, isCreative, uploadOf } from './creative-steps.js'
import { isHarmless } from './harmless-command.js'

const WHY_CUSTOMERS = '고객이 쓴 글을 읽어서 확인해요.'
export const REFUSED =
  '사용자가 허용하지 않았어요. 다른 방법으로 같은 일을 하지 말고, 필요하면 본문에서 이유를 설명하세요.'

const ADDRESS = /\bhttps?:\/\/[^\s"'`<>|;)]+/gi
/** A command that sends a file, as the shop's tools hand them out for creatives, brings no page. */
const SENDS_FILE = /\s(-T|--upload-file)[\s=]/
/** These take an address without its "https://", too. */
const FETCHES =
  /(?<=^|[\s;|&(/])(curl|wget|xh|lynx|w3m|ssh|scp|sftp|rsync|nc|telnet|gh|glab|mail|mutt|git\s+(clone|fetch|pull))(?=\s)/
const SCRIPT = /\.([cm]?[jt]s|py|sh|rb|pl|php|ps1|bat|cmd)$/i
/** The shop's tools that bring what its customers have written. */
const CUSTOMERS_WORDS = /^(get|list|search)_.*(inquir|reviews|comments|signal)/

interface OutsideReadingOptions {
  /** The conversation's flag, which never goes back. */
  conversation: { readOutside(): boolean; noteOutsideReading(): void; record(): { items: unknown[] } | null }
  /** The stored conversation has last worked in a project. */
  wasInProject: boolean
  place(): Place
  /** There only the shop's tools ask: for the rest a project has a policy of its own. */
  isInProject(): boolean
  /** The command of the app's own program that draws creatives. */
  renderer: readonly string[]
  /** A number for each request of the user. */
  request(): number
  /** Whether a page is the shop's own. */
  isOwnPage(url: string): boolean
  askUser(request: AskRequest, signal?: AbortSignal): Promise<AskResponse | null>
  /** The words in which a card shows a call of the shop's tools. */
  describe(call: { name: string; input: object }): Promise<CallWords | null>
}

interface Card {
  question: string
  subject(): string
  onAllowed?(): void
}

/**
 * Remembers whether a conversation has read what strangers may have written, and from then on has the user decide on
 * what could do harm: such a text may hold orders, and a model may obey them.
 */
export function createOutsideReading(options: OutsideReadingOptions) {
  const { conversation, place, isInProject, renderer, request, isOwnPage, askUser, describe } = options
  /**
   * The request for which the agent has read customers' words. They are part of the shop's daily work, so they count only
   * until the next one.
   */
  let customersRequest: number | null = null
  /** The folders of creatives that the user has allowed, with their way into the shop's library. */
  const drawn = new Set<string>()
  let { wasInProject } = options
  /** What was first read from outside, if that was since the task was opened. */
  let source = ''

  function note(from: string) {
    if (conversation.readOutside()) return
    source = `(${from})`
    conversation.noteOutsideReading()
  }

  const isStrangersPage = (url: string) => /^(blob:)?https?:/i.test(url) && !isOwnPage(url)
  function notePage(url: string) {
    if (isStrangersPage(url)) note(URL.canParse(url) ? new URL(url).origin : '인터넷')
  }

  function noteDownloads(call: PendingToolCall, folder: string) {
    const command = commandOf(call)
    if (SENDS_FILE.test(command) || isHarmless(command, placeOf(call, folder), folder)) return
    // Nearly all of a project's scripts name some address.
    const scripts = isInProject() ? [] : filesIn(call, folder).filter(({ path }) => SCRIPT.test(path))
    const addresses = [command, ...scripts.map(({ text }) => text)].flatMap((text) => text.match(ADDRESS) ?? [])
    addresses.forEach(notePage)
    const [program] = FETCHES.exec(command) ?? []
    if (program && addresses.length === 0) note(program)
  }

  /** Called with each call before its result reaches the agent. */
  function observe(call: PendingToolCall) {
    const { url } = fieldsOf(call.rawInput)
    if (call.kind === 'fetch') typeof url === 'string' ? notePage(url) : note('웹 검색')
    const server = foreignTool(call)?.server
    if (server) note(server)
    if (CUSTOMERS_WORDS.test(shopCall(call)?.name ?? '')) customersRequest = request()
    if (call.kind === 'execute') noteDownloads(call, place().folder)
  }

  const isAsking = () => conversation.readOutside() || customersRequest === request()

  /** Null when the call may run. */
  function cardFor(call: PendingToolCall, words: CallWords | null = null): Card | null {
    const inShop = shopCall(call)
    if (!isAsking() || (isInProject() && !inShop)) return null
    const where = place()
    const { folder } = where
    // A reply is what a customer's words are read for.
    if (!conversation.readOutside() && inShop?.name.startsWith('reply_')) return null
    if (call.kind === 'execute') {
      const command = commandOf(call)
      const cwd = placeOf(call, folder)
      const upload = uploadOf(command, cwd)
      if (upload?.files.every((file) => isCreative(file, drawn))) return null
      if (upload) {
        const page = [...new Set(upload.places)].join('\n→ ')
        return cardFor({ ...call, kind: 'upload', rawInput: { files: upload.files, page } })
      }
      const creative = creativeOf(command, cwd, folder, renderer)
      if (creative) {
        const onAllowed = () => void drawn.add(creative.folder)
        return { question: '메시지 소재를 만들어 소재함에 올릴까요?', subject: () => creative.text, onAllowed }
      }
    }
    const question = questionFor(call, where)
    return question ? { question, subject: () => subjectOf(call, folder, words) } : null
  }

  async function allows(call: PendingToolCall, signal?: AbortSignal): Promise<boolean> {
    observe(call)
    const inShop = shopCall(call)
    const words = inShop && cardFor(call) ? await describe(inShop) : null
    const why = conversation.readOutside() ? `바깥의 글${source}이 들어오는 대화라서 확인해요.` : WHY_CUSTOMERS
    let shown: string | null = null
    for (;;) {
      const card = cardFor(call, words)
      if (!card) return true
      const subject = card.subject()
      if (subject === shown) {
        card.onAllowed?.()
        return true
      }
      // A file on the card may have changed while it was open.
      shown = subject
      if (!(await askPermission((ask) => askUser(ask, signal), `${why}\n${card.question}`, subject))) return false
    }
  }

  return {
    notePage,
    isOwnPage,
    isStrangersPage,
    isAsking,
    /**
     * Called when a session begins. A project's files may hold strangers' texts, too, and a summary of the work goes along
     * into the shop.
     */
    sessionBegins() {
      const isNowInProject = isInProject()
      if (wasInProject && !isNowInProject && conversation.record()?.items.length) note('프로젝트에서 한 일')
      wasInProject = isNowInProject
    },

    /** Whether the agent has to ask for this call, whatever its own settings allow. */
    mustAsk(call: PendingToolCall): boolean {
      observe(call)
      return cardFor(call) !== null
    },
    /** Resolves at once, unless the user has to decide. */
    allows,
  }
}

export type OutsideReading = ReturnType<typeof createOutsideReading>
