/** Returns whether an answer may be split between these two texts: not in a word, a list, a table or code. */
export function isParagraphOver(before: string, after: string): boolean {
  const fences = before.match(/^ {0,3}(?:```|~~~)/gm) ?? []
  return fences.length % 2 === 0 && (/\n\s*\n$/.test(before) || /^\s*\n\s*\n/.test(after))
}
