/** From this length on, a part ends with the block that it is in. */
const PART_LENGTH = 2_000
/** Text without a break, and tables, are kept whole up to this length. */
const LONGEST = 6_000
const LONGEST_TABLE = 12_000

const LIST_ITEM = /^(?:[-*+]|(\d{1,9})[.)])\s/
const TABLE_RULE = /^\s*\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/
const BOXES = /<(\/?)(?:details|div|table|section|center|blockquote|ul|ol)\b/gi

/** The end of a line, or of as much of an endless line as a part may hold. */
function lineEnd(text: string, start: number): number {
  const end = text.indexOf('\n', start) + 1 || text.length
  if (end - start <= LONGEST) return end
  const space = text.lastIndexOf(' ', start + LONGEST)
  return space > start ? space + 1 : start + LONGEST
}

/**
 * Splits a long answer into parts that are drawn and laid out separately, where the split is invisible: between blocks,
 * never in code. For the end of an answer that is on screen, `from` is where its new text starts and `before` the length
 * of the text before it.
 */
export function cutAnswer(text: string, from = 0, before = 0): string[] {
  const parts: string[] = []
  let start = 0
  let fence = ''
  let openBoxes = 0
  /** Head of the table that the previous line is in; repeated above the rest of a table that is too long. */
  let tableHead = ''
  let lead = ''
  let previous = ''
  /** Of the list item before. A list's rest in another part takes its start from the text. */
  let number = 0

  for (let offset = 0, end = 0; offset < text.length; offset = end) {
    end = lineEnd(text, offset)
    const line = text.slice(offset, end)
    const inTable = tableHead !== '' && line.includes('|')
    const length = offset - start + (parts.length === 0 ? before : 0)
    const item = LIST_ITEM.exec(line)
    const restarts = Number(item?.[1]) <= number
    const isBlock = openBoxes === 0 && !restarts && !previous.trim() && /^\S/.test(line)
    const isItem = openBoxes === 0 && !restarts && length >= 2 * PART_LENGTH && item !== null
    if (/^\S/.test(line)) number = Number(item?.[1] ?? 0)
    const isLong = length >= (inTable ? LONGEST_TABLE : LONGEST)
    if (!fence && offset >= from && (isLong || (length >= PART_LENGTH && (isBlock || isItem)))) {
      parts.push(lead + text.slice(start, offset))
      start = offset
      lead = inTable ? tableHead : ''
      openBoxes = 0
    }

    const run = /^\s*(`{3,}(?!.*`)|~{3,})/.exec(line)?.[1] ?? ''
    if (!fence) fence = run
    else if (run.startsWith(fence) && line.trim() === run) fence = ''
    if (!fence && /^\s*</.test(line)) {
      for (const [, closing] of line.matchAll(BOXES)) openBoxes = Math.max(0, openBoxes + (closing ? -1 : 1))
    }
    if (!inTable) tableHead = previous.includes('|') && TABLE_RULE.test(line) ? previous + line : ''
    previous = line
  }
  parts.push(lead + text.slice(start))
  return parts
}
