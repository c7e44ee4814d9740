/*
 * Builds the elements of task rows and subagent rows from values that are already worded, and
 * attaches no listeners. Both kinds share the status mark and the text body; a task row adds a
 * part that opens it, a menu button and, if it has children, a chevron. Classes and data
 * attributes are what other code can find these parts by, so renaming one affects more than the
 * styles.
 */
import { el, label } from '../shared/elements.js'
import { type IconName, icon } from '../shared/icons.js'
import type { AgentIdentity } from './agent-identity.js'
import type { SubagentRow, TaskRow } from './task-words.js'

const STATUS_ICONS: Record<string, IconName> = {
  waiting: 'bell',
  completed: 'check-circle',
  stopped: 'square',
  error: 'alert',
}

/** An icon with an accessible name. */
function picture(className: string, content: Element, text: string) {
  const mark = el('span', className)
  mark.role = 'img'
  mark.ariaLabel = text
  mark.append(content)
  return mark
}

export function statusMark(status: string, text: string): HTMLElement {
  const runs = status === 'starting' || status === 'running'
  // The two active states get a spinner; a status without an icon of its own, such as 'idle',
  // falls back to the circle.
  return picture(`mark ${status}`, runs ? el('span', 'spinner') : icon(STATUS_ICONS[status] ?? 'circle'), text)
}

export const bellMark = (text: string) => picture('mark news', icon('bell'), text)

function body(title: HTMLElement, agent: AgentIdentity | null, details: string, time: string) {
  const text = el('span', 'body')
  const line = el('span', 'line')
  if (agent) {
    const badge = el('span', `agent ${agent.family}`, agent.label)
    badge.title = agent.title
    line.append(badge)
  }
  // An empty time stays empty, without a separator: subagent rows pass '' here.
  line.append(el('span', 'details', details), el('span', 'time', time && ` · ${time}`))
  if (agent) line.append(el('span', 'model', agent.model))
  text.append(title, line)
  return text
}

/** One task. Its controls are siblings of the part that opens it, so that each can be focused separately. */
export function drawTask(row: TaskRow): HTMLElement {
  const element = el('div', `row ${row.status}`)
  element.dataset.task = row.id
  element.draggable = row.canDrag
  element.classList.toggle('active', row.active)
  element.classList.toggle('pinned', row.pinned)
  element.classList.toggle('reorder', row.canReorder)

  const open = el('div', 'task')
  open.role = 'button'
  open.tabIndex = 0
  // The prefix keeps the keys of one row's controls apart: `task a`, `more a` and `expand a`.
  open.dataset.focus = `task ${row.id}`
  // Its accessible name is the text that it shows; the tooltip is its description.
  open.title = row.label
  if (row.active) open.ariaCurrent = 'true'
  open.ariaKeyShortcuts = 'F2'
  if (row.canReorder) {
    open.ariaDescription = '끌어서 옮기거나 Alt+위·아래 화살표로 고정 순서를 바꿀 수 있어요.'
  }
  const title = el('span', 'title', row.title)
  title.title = `${row.title}\n두 번 누르거나 F2로 이름 바꾸기`
  const mark = statusMark(row.status, row.statusText)
  // The details contain the same in words.
  mark.ariaHidden = 'true'
  open.append(mark, body(title, row.agent, row.details, row.time))
  if (row.hasUnseenResult) open.append(bellMark('확인하지 않은 결과가 있어요'))
  element.append(open)

  const more = el('button', 'more')
  more.dataset.focus = `more ${row.id}`
  more.title = '작업 메뉴'
  more.ariaLabel = `${row.title} 작업 메뉴`
  more.ariaHasPopup = 'menu'
  // The task menu sets this to 'true' on the button it is open at, and does so again on each of
  // its draws, as a newly drawn button starts out closed.
  more.ariaExpanded = 'false'
  more.append(icon('more'))
  element.append(more)
  // Null means no children and so no chevron; false still needs one, to expand them.
  if (row.expanded !== null) {
    const expand = el('button', 'expand')
    expand.dataset.focus = `expand ${row.id}`
    expand.ariaExpanded = String(row.expanded)
    label(expand, `${row.title}의 하위 항목 ${row.expanded ? '접기' : '펼치기'}`)
    expand.append(icon(row.expanded ? 'chevron-down' : 'chevron-right'))
    element.append(expand)
  }
  return element
}

export function drawSubagent(row: SubagentRow): HTMLElement {
  const element = el('div', `row subagent ${row.status}`)
  element.role = 'group'
  element.title = row.label
  element.ariaLabel = `서브에이전트 · ${row.label}`
  const line = el('div', 'task')
  line.append(statusMark(row.status, row.statusText), body(el('span', 'title', row.name), row.agent, row.details, ''))
  element.append(line)
  return element
}
