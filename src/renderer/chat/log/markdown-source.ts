/** Matches the start of a code block, also in a quote or a list: what precedes it, and its fence. */
const FENCE = /^((?: {0,3}(?:>|(?:[-*+]|\d{1,9}[.)])(?= )))*) {0,3}(`{3,}(?!.*`)|~{3,})/
/**
 * Closed by as many backticks as opened it; an open one, as in an answer that still grows, extends to the end of the
 * line.
 */
const CODE_SPANS = /(?<!`)(`+)(?!`).*?[^`]\1(?!`)|`.*$/g
const ADDRESSES = /(?:https?:\/\/|www\.)[^\s<]*/g
const WINDOWS_PATH = /(?<=\]\(<?)[a-z]:\\[^)]*/gi
const SINGLE_TILDE = /(?<![~\\])~(?!~)/g
const CJK = String.raw`[\p{Script=Hangul}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]`
/** Bold text between two of `mark`, with a letter of these scripts that follows it directly. */
const boldText = (mark: string) => {
  const signs = mark + mark
  return new RegExp(
    String.raw`(?<![\\${mark}])${signs}(?![\s${mark}])((?:(?!${signs}).)+)(?<!\s)${signs}(?!${mark})(?=(${CJK})?)`,
    'gu',
  )
}
const BOLD = [boldText(String.raw`\*`), boldText('_')]

/** Changes the text between the matches of a pattern. */
function changeBetween(text: string, kept: RegExp, change: (part: string) => string): string {
  let changed = ''
  let end = 0
  for (const { 0: part, index } of text.matchAll(kept)) {
    changed += change(text.slice(end, index)) + part
    end = index + part.length
  }
  return changed + change(text.slice(end))
}

function fixText(text: string): string {
  // In the path of a picture, Markdown would drop some backslashes and encode the others.
  let fixed = text.replace(WINDOWS_PATH, (path) => path.replace(/\\+/g, '/'))
  // A single tilde means a range of dates or numbers, never struck-through text.
  fixed = fixed.replace(SINGLE_TILDE, '\\~')
  // "**1.5%**예요": between a punctuation mark and a letter, the closing asterisks would be shown as text.
  for (const pattern of BOLD) {
    fixed = fixed.replace(pattern, (whole, inner: string, letter?: string) =>
      letter ? `<strong>${inner}</strong>` : whole,
    )
  }
  return fixed
}

/** Rewrites the places where Markdown's rules go wrong in Korean. Code and addresses stay as they are. */
export function preprocessMarkdown(source: string): string {
  let fence = ''
  let indent = 0
  const lines = source.split('\n').map((line) => {
    if (fence) {
      const [, run = ''] = /^ {0,3}(`{3,}|~{3,})\s*$/.exec(line.slice(indent)) ?? []
      if (run.startsWith(fence)) fence = ''
      return line
    }
    const [, before = '', signs = ''] = FENCE.exec(line) ?? []
    fence = signs
    indent = before.length
    if (fence || /^(?: {4}|\t)/.test(line)) return line
    return changeBetween(line, CODE_SPANS, (text) => changeBetween(text, ADDRESSES, fixText))
  })
  return lines.join('\n')
}
