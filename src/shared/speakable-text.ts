/** A lone tilde right after a word is a range, as in "3~5일", and opens no emphasis. */
const EMPHASIS = /(?!(?<=\S)~(?!~))[*_~]{1,3}([^*_~\n]+)[*_~]{1,3}/g

/** The words of an answer. Code, tables, pictures and addresses are not read. */
export function speakableText(markdown: string): string {
  return markdown
    .replace(/```[\s\S]*?(?:```|$)/g, ' ')
    .replace(/^[^\S\n]*\|.*\|[^\S\n]*$/gm, ' ')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/https?:\/\/\S+/g, ' ')
    .replace(/`([^`]*)`/g, '$1')
    .replace(/^ {0,3}(?:#{1,6}|>|[-*+]|\d+[.)])\s+/gm, '')
    .replace(EMPHASIS, '$1')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n\s*\n\s*/g, '\n\n')
    .trim()
}
