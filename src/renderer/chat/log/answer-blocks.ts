import { Lexer, Marked, type Token, type Tokens } from 'marked'
import { preprocessMarkdown } from './markdown-source.js'

const marked = new Marked({
  gfm: true,
  breaks: true,
  renderer: { checkbox: ({ checked }) => (checked ? '☑ ' : '☐ ') },
})

export interface AnswerBlock {
  tokens: Token[]
  /** Line of the text at which it starts. */
  line: number
  /**
   * Lists, tables and code grow at their last row: the line where it starts, and the text that must precede it for it to
   * be parsed right.
   */
  lastRow?: { line: number; lead: string }
  /** Its text is too long and shown only in part: more of it changes nothing. */
  isCut?: boolean
}

/** The targets of `[text][name]`, by name. */
export type LinkTargets = Lexer['tokens']['links']

/** Long code is drawn, and laid out, in groups of this many lines. */
export const CODE_ROW = 100
/** Languages of code blocks that become cards. Those are parsed as a whole. */
export const CARD_TITLES = new Map([
  ['chart', '차트 데이터'],
  ['video-card', '영상 카드 데이터'],
])

/** Beyond this a card's text is shown as it is, cut: reading it again and again would stop the page. */
const MAX_CARD_TEXT = 64 * 1024

const countLines = (text: string) => text.split('\n').length - 1

function lastRowOf(token: Token, line: number): AnswerBlock['lastRow'] {
  const text = token.raw.trimEnd()
  switch (token.type) {
    case 'table': {
      const lines = text.split('\n')
      return { line: line + lines.length - 1, lead: `${lines.slice(0, 2).join('\n')}\n` }
    }
    case 'list': {
      const last = (token as Tokens.List).items.at(-1)?.raw.trimEnd() ?? ''
      return { line: line + countLines(text) - countLines(last), lead: '' }
    }
    case 'code': {
      const [fence = ''] = /^.*\n/.exec(token.raw) ?? []
      if (!fence || token.codeBlockStyle === 'indented' || CARD_TITLES.has(token.lang)) return undefined
      return { line: line + 1 + Math.floor(countLines(token.text) / CODE_ROW) * CODE_ROW, lead: fence }
    }
    default:
      return undefined
  }
}

const VOID = /^(?:area|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i

/** How many elements a piece of markup leaves open. */
function openElements(html: string): number {
  let open = 0
  for (const [, closing, name = '', end] of html.matchAll(/<(\/?)([a-z][\w-]*)[^<>]*?(\/?)>/gi)) {
    if (!VOID.test(name) && !end) open += closing ? -1 : 1
  }
  return open
}

/** Parses an answer's text. Link targets that it defines are added to `links`: they apply to the whole answer. */
export function readBlocks(text: string, links: LinkTargets): AnswerBlock[] {
  const lexer = new Lexer(marked.defaults)
  lexer.tokens.links = links
  const blocks: AnswerBlock[] = []
  let line = 0
  let open = 0
  for (const token of lexer.lex(preprocessMarkdown(text))) {
    const isCut = token.type === 'code' && CARD_TITLES.has(token.lang) && token.text.length > MAX_CARD_TEXT
    if (isCut) token.text = `${token.text.slice(0, MAX_CARD_TEXT)}…`
    const last = blocks.at(-1)
    // Text between two tags belongs inside their element.
    if (last && (token.type === 'space' || open > 0)) last.tokens.push(token)
    else blocks.push({ tokens: [token], line, lastRow: lastRowOf(token, line), isCut })
    if (token.type === 'html') open = Math.max(0, open + openElements(token.raw))
    line += countLines(token.raw)
  }
  return blocks
}

export const blockHtml = ({ tokens }: AnswerBlock): string => marked.parser(tokens)
