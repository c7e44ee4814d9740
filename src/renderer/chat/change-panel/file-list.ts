/*
 * Shows changed files as buttons, which are created in portions. show takes new data and rebuilds
 * the rows, scrolling appends more, and mark sets the current row and the tab stop. The rows match
 * the beginning of files in the same order, so their number tells which file comes next. mark has
 * to follow show, because new rows start outside the tab order.
 */
import type { AdeFile } from '../../../shared/ade.js'
import { el } from '../../shared/elements.js'
import { STATUS_LABEL } from './panel-words.js'

/** Thousands of files may have changed: rows are added as the list is scrolled. */
const ROWS_AT_ONCE = 100
/**
 * Pixels left below the visible part at which more rows are added.
 */
const NEAR_END = 400

/** The list of changed files. It is one tab stop; the arrow keys move through it. */
export function createFileList(onSelect: (path: string) => void) {
  const element = el('div', 'files')
  element.role = 'group'
  element.ariaLabel = '바뀐 파일'
  let files: AdeFile[] = []
  let rows: HTMLButtonElement[] = []

  function row({ path, status }: AdeFile) {
    const button = el('button', 'file')
    button.value = path
    button.tabIndex = -1
    button.ariaLabel = button.title = `${STATUS_LABEL[status] ?? status} · ${path}`
    const letter = el('b')
    letter.dataset.badge = status
    // Of a long path the folder is cut, never the name.
    const name = path.slice(path.lastIndexOf('/', path.length - 2) + 1)
    // The search starts before a final slash: 'src/app/' gives the name 'app/' and the folder
    // 'src/'. A path without a folder gives an empty one, and no element is made for it.
    const folder = path.slice(0, path.length - name.length)
    button.append(letter, el('span', null, name), ...(folder ? [el('small', null, folder)] : []))
    button.addEventListener('click', () => onSelect(path))
    return button
  }

  function addRows(count: number) {
    const added = files.slice(rows.length, rows.length + count).map(row)
    rows.push(...added)
    element.append(...added)
  }

  element.addEventListener('scroll', () => {
    if (element.scrollHeight - element.scrollTop - element.clientHeight < NEAR_END) addRows(ROWS_AT_ONCE)
  })
  element.addEventListener('keydown', (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step || !(event.target instanceof HTMLButtonElement)) return
    event.preventDefault()
    // Beyond either end there is no row, and the focus stays.
    rows[rows.indexOf(event.target) + step]?.focus()
  })

  return {
    element,
    /** Keeps the scroll position and the focus. */
    show(next: AdeFile[], whenEmpty: string) {
      const { scrollTop } = element
      const focused = rows.find((one) => one === document.activeElement)?.value
      // With 300 rows on show, 300 are built again; fewer would make the list too short for the
      // old scroll position.
      const count = Math.max(rows.length, ROWS_AT_ONCE)
      files = next
      rows = []
      element.replaceChildren(...(next.length === 0 && whenEmpty ? [el('p', 'muted', whenEmpty)] : []))
      addRows(count)
      element.scrollTop = scrollTop
      rows.find(({ value }) => value === focused)?.focus({ preventScroll: true })
    },
    mark(path: string | null) {
      const selected = rows.find(({ value }) => value === path)
      for (const one of rows) {
        one.ariaCurrent = one === selected ? 'true' : null
        // Gives the tab stop to the selected row, or to the first one if the selected file has no
        // row yet.
        one.tabIndex = one === (selected ?? rows[0]) ? 0 : -1
      }
    },
  }
}
