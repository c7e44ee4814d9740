/**
 * Evaluated in a page: whether a table has rows that it doesn't draw, as grids do until they are scrolled. Only the
 * drawn ones can be listed. A grid may give their number, where a row may be drawn in pieces, one for each fixed group
 * of columns. Others only keep the space for them in a box that holds nothing else.
 */
export const HAS_UNDRAWN_ROWS = `[...document.querySelectorAll('[aria-rowcount]')].some((table) => {
  const rows = [...table.querySelectorAll('tr, [role=row]')].map((row) => row.ariaRowIndex ?? row)
  return Number(table.ariaRowCount) > new Set(rows).size
}) || [...document.querySelectorAll('tr:last-child, [role=row]:last-child')].some((last) => {
  const scrolls = (box) => box.scrollHeight > box.clientHeight && /auto|scroll/.test(getComputedStyle(box).overflowY)
  const isOther = (node, part) => node !== part && node.localName !== 'thead' && node.textContent.trim()
  let part = last.parentElement
  while (part && !scrolls(part)) {
    const box = part.parentElement
    if (!box || [].some.call(box.children, (node) => isOther(node, part))) return false
    part = box
  }
  const { bottom, height } = last.getBoundingClientRect()
  const { top } = last.parentElement.firstElementChild.getBoundingClientRect()
  return height > 0 && part !== document.scrollingElement && part?.scrollHeight > bottom - top + 3 * height
})`

export const UNDRAWN_ROWS =
  '표에 줄이 더 있어요. 화면에 그려진 줄만 나왔으니, 개수나 합계를 내기 전에 표를 스크롤하거나 넘기면서 나머지도 읽으세요.'
