/** Developer jargon that means nothing to someone who runs a shop. */
const JARGON = [
  // Pull requests, with or without their repository.
  /(?<!\w)[a-z]{2,}#\d+/gi,
  /\bPR\s*#?\d+/gi,
  /(?<![\w#])#\d{3,}\b/g,
  // A commit. A number without letters is an amount, a date or an order.
  /\b(?=[0-9a-f]*[a-f])(?=[a-f]*\d)[0-9a-f]{7,40}\b/g,
  // A deployed revision.
  /\b\d{5}-[a-z0-9]{3}\b/g,
  // A tool.
  /\b[a-z]+(?:_[a-z]+){2,}\b/g,
  // Codes of the template review.
  /\b(?:APR|REQ|REJ)\b/g,
  // "머지" is a merge, but not in "나머지" and "머지않아".
  /워크트리|리비전|리베이스|브랜치|병합 대기|핫픽스|스테이징|dispatch|MCP|tenant_?id|dry_run|(?<!나)머지(?!\s*않)/gi,
]
const LINK = /https?:\/\/[^\s)>\]]*[^\s)>\].,!?'"]/g
const NUMBER = /\d[\d,]*(?:\.\d+)?/g
/** A line that consists of one value to copy. */
const COPY_LINE = /^[ \t]*`([^`\n]+)`[ \t]*$/gm
const CODE_TOKEN = /\b(?=[A-Z_-]*\d)(?=[\d_-]*[A-Z])[A-Z0-9][A-Z0-9_-]{2,}\b/g
const TOOL_NAME = /^[a-z]+(?:_[a-z]+)+$/

const SHORTEST_ANSWER = 40
const MANY_BACKTICKS = 6
/** A report is much shorter than a work log, but longer than a word. */
const SHORTEST_SHARE = 0.15

const isJargon = (text: string) => JARGON.some((pattern) => text.search(pattern) >= 0)
const without = (text: string, ...patterns: RegExp[]) =>
  patterns.reduce((rest, pattern) => rest.replace(pattern, ' '), text)
const linksIn = (text: string): string[] => text.match(LINK) ?? []
const numbersIn = (text: string) => (text.match(NUMBER) ?? []).map((number) => number.replaceAll(',', ''))
/** A single digit counts things in a sentence, and the rewrite may spell it out. */
const counts = (number: string) => number.length >= 2

/** True if an answer contains developer jargon, so that a rewrite is worth its cost. */
export function needsHumanize(text: unknown): boolean {
  if (typeof text !== 'string' || text.length < SHORTEST_ANSWER) return false
  // A rewrite could lose the code.
  if (/^\s*(?:```|~~~)/m.test(text)) return false
  const backticks = without(text, COPY_LINE).split('`').length - 1
  return backticks >= MANY_BACKTICKS || isJargon(text)
}

/** Returns what the reader may want to copy: coupon codes, tracking numbers, addresses. */
function copyValues(draft: string): string[] {
  const lines = [...draft.matchAll(COPY_LINE)].map(([, value]) => value!.trim())
  const codes = without(draft, LINK).match(CODE_TOKEN) ?? []
  return [...new Set([...lines, ...codes])].filter((value) => value && !TOOL_NAME.test(value) && !isJargon(value))
}

/** True if a rewrite may replace an answer: it has lost nothing important, and added no new facts. */
export function keepsEssentials(draft: string, rewrite: unknown): boolean {
  if (typeof rewrite !== 'string' || !rewrite.trim()) return false
  if (rewrite.trim().length < draft.length * SHORTEST_SHARE) return false
  const links = linksIn(draft)
  if (![...copyValues(draft), ...links].every((value) => rewrite.includes(value))) return false
  if (!linksIn(rewrite).every((link) => links.includes(link))) return false

  const known = new Set(numbersIn(draft))
  const kept = new Set(numbersIn(rewrite))
  const required = numbersIn(without(draft, LINK, ...JARGON)).filter(counts)
  const written = numbersIn(without(rewrite, LINK)).filter(counts)
  return required.every((number) => kept.has(number)) && written.every((number) => known.has(number))
}
