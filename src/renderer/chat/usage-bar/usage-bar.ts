/*
 * Draws a small chip per usage item into the status bar. State changes and reports about the task
 * rail both lead to the same redraw, which picks the items, compares them with what was last drawn
 * and replaces the chips. An open rail or absent state gives an empty list, which hides the bar.
 */
import './usage-bar.css'
import { resetLabel, type StatusBarItem, statusBarItems, tone } from '../../../shared/account-usage.js'
import { changeDetector } from '../../../shared/change-detector.js'
import { byId, el } from '../../shared/elements.js'
import type { ChatPage } from '../chat-page.js'

function tooltip({ label, rows, status }: StatusBarItem): string {
  if (rows.length === 0) return `${label} · ${status}`
  return rows
    .map((row) => {
      // An empty reset label also drops its separator, so the line then ends after the percentage.
      const reset = resetLabel(row.resetsAt)
      return `${label} ${row.label} ${Math.round(row.percent)}% 사용됨${reset && ` · ${reset}`}`
    })
    .join('\n')
}

function chip(item: StatusBarItem): HTMLElement {
  const element = el('span', 'usage')
  element.title = tooltip(item)
  element.append(el('b', null, item.label))
  if (item.rows.length === 0) element.append(el('span', null, item.status))
  for (const { label, percent } of item.rows) {
    const track = el('span', `track ${tone(percent)}`)
    const fill = el('span')
    fill.style.width = `${percent}%`
    track.append(fill)
    element.append(el('span', 'period', label), track, el('span', null, `${Math.round(percent)}%`))
  }
  return element
}

/** Shows the accounts' usage while the task rail, which shows it too, is closed. */
export function addUsageBar({ agent, getState, onState }: ChatPage) {
  const bar = byId('usageBar')
  // Counts as open until the first rail report, so no chips appear before then.
  let isRailOpen = true
  const changed = changeDetector([], [])

  function draw() {
    const state = getState()
    const items = isRailOpen || !state ? [] : statusBarItems(state)
    // The tooltips are compared too because they contain the reset labels, which are worked out
    // during the draw and not stored in the items.
    if (!changed(items, items.map(tooltip))) return
    bar.hidden = items.length === 0
    bar.replaceChildren(...items.map(chip))
  }

  agent.onTaskRail(({ open }) => {
    isRailOpen = open
    draw()
  })
  onState(draw)
}
