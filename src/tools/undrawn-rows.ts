/**
 * Evaluated in a page: whether a table has rows that it doesn't draw, as grids do until they are scrolled. Only the
 * drawn ones can be listed. A row may be drawn in pieces, one for each fixed group of columns.
 */
export const HAS_UNDRAWN_ROWS = `[...document.querySelectorAll('[aria-rowcount]')].some((table) => {
  const rows = [...table.querySelectorAll('tr, [role=row]')].map((row) => row.ariaRowIndex ?? row)
  return Number(table.ariaRowCount) > new Set(rows).size
})`

export const UNDRAWN_ROWS =
  '표에 줄이 더 있어요. 화면에 그려진 줄만 나왔으니, 개수나 합계를 내기 전에 표를 스크롤하거나 넘기면서 나머지도 읽으세요.'
