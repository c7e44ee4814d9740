/*
 * Turns the screen's elements into the text that an agent reads, and keeps the references by which
 * it can name them later. The formatter prints each reference as it stands, so items must pass
 * through the store's commit first for the printed ones to resolve.
 */
import type { AxItem } from '../ax-tree.js'
import { UNDRAWN_ROWS } from '../undrawn-rows.js'

const STATES = ['checked', 'selected', 'expanded', 'pressed', 'disabled', 'focused', 'required', 'invalid']

export function formatItem({ ref, role, name, props }: AxItem) {
  const parts = [ref, role, JSON.stringify(name)]
  if (props.value !== undefined) parts.push(`value=${JSON.stringify(props.value)}`)
  if (props.level !== undefined) parts.push(`h${props.level}`)
  for (const state of STATES) {
    // False is still printed, as it tells an unchecked box from an element without that state:
    // "checked=false" against a bare "checked".
    if (props[state] !== undefined) parts.push(props[state] === true ? state : `${state}=${props[state]}`)
  }
  return parts.join(' ')
}

export function formatSnapshot(snapshot: {
  path: string
  title: string
  items: AxItem[]
  truncatedCount: number
  hasUndrawnRows: boolean
  indexLines: string[]
}) {
  const { path, title, items, truncatedCount, hasUndrawnRows, indexLines } = snapshot
  const lines = [
    `화면: ${path}${title && ` (제목: ${title})`}`,
    '요소(ref는 이 스냅샷에서만 유효):',
    ...items.map(formatItem),
  ]
  if (truncatedCount > 0) {
    lines.push(
      `(${truncatedCount}개 더 있어요. 표 안의 셀·텍스트부터 잘랐고 메뉴·헤더·표 밖 요소는 먼저 남겼어요. 표 내용은 max_items를 올리거나 screen_data_read로 읽으세요)`,
    )
  }
  if (hasUndrawnRows) lines.push(`(${UNDRAWN_ROWS})`)
  if (indexLines.length > 0) lines.push('이 화면이 불러온 API 응답(본문은 screen_data_read):', ...indexLines)
  return lines.join('\n')
}

/** Stores the references of the latest snapshot. Numbers are never reused for another element. */
export function createRefStore() {
  let lastNumber = 0
  let current = new Map<string, AxItem>()
  return {
    /** Returns the items with their final references. */
    commit(items: AxItem[]) {
      const numbered = items.map((item) => ({ ...item, ref: `ref_${++lastNumber}` }))
      // The whole map is replaced, so references from an earlier snapshot resolve to null. The
      // counter runs on: after ref_1 to ref_3, the next commit starts at ref_4.
      current = new Map(numbered.map((item) => [item.ref, item]))
      return numbered
    },
    resolve: (ref: string) => current.get(ref) ?? null,
  }
}
