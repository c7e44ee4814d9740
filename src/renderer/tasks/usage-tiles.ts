/*
 * Draws one tile for each item that railItems derives from the app state, and has window.agent
 * show or hide a popover as tiles gain and lose the pointer or focus. The tiles' listeners and
 * draw() share `items` and `shownKey`. A redraw replaces the tile elements, so focus and popover
 * are carried over by key.
 */
import { type RailUsageItem, railItems, tone, usedPercent } from '../../shared/account-usage.js'
import type { AppState } from '../../shared/app-state.js'
import { changeDetector } from '../../shared/change-detector.js'
import { el } from '../shared/elements.js'
import { vendorMark } from '../shared/vendor-marks.js'

/** Shows each agent account's usage, and its details while a tile is hovered or focused. */
export function createUsageTiles(group: HTMLElement) {
  let items: RailUsageItem[] = []
  const changed = changeDetector([])
  let shownKey: string | null = null

  function show(tile: HTMLElement, key: string) {
    const item = items.find((one) => one.key === key)
    if (!item) return hide()
    const { x, y, width, height } = tile.getBoundingClientRect()
    shownKey = key
    window.agent.showUsagePopover({ anchor: { x, y, width, height }, item })
  }

  function hide() {
    // Several listeners may report the same departure; only the first one sends a request.
    if (shownKey === null) return
    shownKey = null
    window.agent.hideUsagePopover()
  }

  function drawTile(item: RailUsageItem) {
    // Null means that the usage is unknown: the tile then shows a dash and an empty bar without a
    // tone.
    const used = usedPercent(item.remaining)
    const tile = el('div', 'tile')
    tile.tabIndex = 0
    tile.role = 'img'
    tile.dataset.key = item.key
    tile.classList.toggle('current', item.current)
    const rows = item.rows.map((row) => `${row.label} ${Math.round(row.percent)}% 사용`).join(', ')
    tile.ariaLabel = rows ? `${item.label} 사용량: ${rows}` : `${item.label} · ${item.status}`
    const bar = el('span', `bar ${used === null ? '' : tone(used)}`)
    const fill = el('span')
    fill.style.width = `${used ?? 0}%`
    bar.append(fill)
    tile.append(vendorMark(item.vendor), el('span', 'percent', used === null ? '–' : `${used}%`), bar)
    for (const type of ['pointerenter', 'focus']) tile.addEventListener(type, () => show(tile, item.key))
    for (const type of ['pointerleave', 'blur']) tile.addEventListener(type, hide)
    return tile
  }

  document.documentElement.addEventListener('pointerleave', hide)
  window.addEventListener('blur', hide)

  return {
    draw(state: AppState) {
      const next = railItems(state)
      if (!changed(next)) return
      items = next
      // Key and focus are read before the tiles are replaced, since removing a focused tile may
      // fire blur, and hide() would clear shownKey.
      const key = shownKey
      const focused = (document.activeElement as HTMLElement | null)?.dataset.key
      group.replaceChildren(...items.map(drawTile))
      group.hidden = !items.length
      const tiles = [...group.children] as HTMLElement[]
      if (focused) tiles.find((tile) => tile.dataset.key === focused)?.focus({ preventScroll: true })
      if (key === null) return
      const tile = tiles.find((one) => one.dataset.key === key)
      // Shows the popover again with the new numbers and position, but only if the new tile is
      // still hovered or focused.
      if (tile?.matches(':hover, :focus')) show(tile, key)
      else hide()
    },
  }
}
