const newRows = (size: number) => [new Int32Array(size), new Int32Array(size), new Int32Array(size)] as const
let rows = newRows(64)

/**
 * The edit distances of the term to the word's prefixes of 0 to `width` keys, where swapped neighbours count as one; null
 * when all exceed the limit. The next call reuses the returned array.
 */
export function prefixDistances(term: string, word: string, width: number, limit: number): Int32Array | null {
  if (rows[0].length <= width) rows = newRows(width * 2 + 1)
  let [older, last, row] = rows
  for (let column = 0; column <= width; column++) last[column] = column
  for (let line = 1; line <= term.length; line++) {
    const key = term.charCodeAt(line - 1)
    let least = line
    row[0] = line
    for (let column = 1; column <= width; column++) {
      const other = word.charCodeAt(column - 1)
      let distance = Math.min(last[column]! + 1, row[column - 1]! + 1, last[column - 1]! + (key === other ? 0 : 1))
      if (line > 1 && column > 1 && key === word.charCodeAt(column - 2) && other === term.charCodeAt(line - 2)) {
        distance = Math.min(distance, older[column - 2]! + 1)
      }
      row[column] = distance
      if (distance < least) least = distance
    }
    if (least > limit) return null
    const free = older
    older = last
    last = row
    row = free
  }
  return last
}

/** At most `limit` + 1. */
export function typoDistance(a: string, b: string, limit: number): number {
  if (Math.abs(a.length - b.length) > limit) return limit + 1
  return Math.min(prefixDistances(a, b, b.length, limit)?.[b.length] ?? limit + 1, limit + 1)
}
