import { dirname, join, relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Services } from '../../runtime/services.js'
import type { ContextMenuParams, MenuItem, ShellWebContents } from '../../shell/shell.js'

export const SEPARATOR: MenuItem = { type: 'separator' }
// Each item has a label of its own, since the platform's default ones are English.
export const EDIT_MENU = [
  { role: 'undo', label: '실행 취소' },
  { role: 'redo', label: '다시 실행' },
  SEPARATOR,
  { role: 'cut', label: '잘라내기' },
  { role: 'copy', label: '복사' },
  { role: 'paste', label: '붙여넣기' },
  SEPARATOR,
  { role: 'selectAll', label: '모두 선택' },
] satisfies MenuItem[]

/** Zoom levels are powers of 1.2. */
const ZOOM = { step: 0.5, min: -3, max: 6 }
/** These have a fixed height, which their buttons would outgrow. */
const BARS: Partial<Record<string, number>> = { titlebar: 1, browser: 1 }

function contextMenu({ isEditable, selectionText, editFlags }: ContextMenuParams): MenuItem[] {
  const enabled: Partial<Record<string, boolean>> = {
    undo: editFlags.canUndo,
    redo: editFlags.canRedo,
    cut: editFlags.canCut,
    copy: selectionText !== '' && editFlags.canCopy,
    paste: editFlags.canPaste,
    selectAll: editFlags.canSelectAll,
  }
  const items: MenuItem[] = isEditable
    ? EDIT_MENU
    : EDIT_MENU.filter(({ role }) => role === 'copy' || role === 'selectAll')
  return items.map((item) => (item.role ? { ...item, enabled: enabled[item.role] } : item))
}

/**
 * Focuses a page, and its first control when none has the focus yet: the user must see where she is. One that has left
 * the tab order, such as a tab that is no longer selected, doesn't count.
 */
export function focusControl(page: ShellWebContents) {
  page.focus()
  page.mainFrame
    .executeJavaScript(
      `{
        const controls = [...document.querySelectorAll('a[href], button, input, select, textarea, [tabindex="0"]')]
        const isPlace = (element) => element !== document.body && !(element.tabIndex < 0 && controls.includes(element))
        for (const control of controls.filter(isPlace)) {
          if (isPlace(document.activeElement)) break
          control.focus({ focusVisible: true })
        }
      }`,
    )
    .catch(() => {})
}

/** Gives every page, also those of the shop and of other sites, what the platform leaves to the app. */
export function followPages({ shell, pageFile }: Pick<Services, 'shell' | 'pageFile'>) {
  const pages = new Set<ShellWebContents>()
  const folder = join(dirname(pageFile('chat')), '..')
  /** Of one of the app's own pages. */
  const nameOf = (page: ShellWebContents) => {
    const url = page.getURL()
    // Compared as paths: Node and Chromium spell the address of the same file differently.
    const path = url.startsWith('file:') ? relative(folder, fileURLToPath(url)) : '..'
    return path.startsWith('..') ? null : (path.split(sep)[0] ?? null)
  }
  const ownPages = () => [...pages].filter((page) => nameOf(page) !== null)

  /** The size of the app's own pages. `beside` has just loaded and takes over that of the others. */
  function ownLevel(beside?: ShellWebContents) {
    const example = ownPages().find((page) => page !== beside && !(String(nameOf(page)) in BARS))
    return (example ?? beside)?.getZoomLevel() ?? 0
  }
  const setLevel = (page: ShellWebContents, level: number) =>
    page.setZoomLevel(Math.min(level, BARS[String(nameOf(page))] ?? ZOOM.max))

  shell.app.on('web-contents-created', (_event, page) => {
    pages.add(page)
    page.on('destroyed', () => pages.delete(page))
    page.on('dom-ready', () => nameOf(page) !== null && setLevel(page, ownLevel(page)))
    page.on('context-menu', (_event, params) => {
      // The menu acts on the page with the focus. On macOS a right click doesn't move it.
      page.focus()
      shell.Menu.buildFromTemplate(contextMenu(params)).popup()
    })
  })

  return {
    /** Enlarges (1), reduces (-1) or resets (0) the page with the keyboard focus; with one of the app's own, all of them. */
    zoom(direction: 1 | -1 | 0) {
      const focused = [...pages].find((page) => page.isFocused())
      if (!focused) return
      const isOwn = nameOf(focused) !== null
      const level = isOwn ? ownLevel() : focused.getZoomLevel()
      const next = direction && Math.min(ZOOM.max, Math.max(ZOOM.min, level + direction * ZOOM.step))
      for (const page of isOwn ? ownPages() : [focused]) setLevel(page, next)
    },
  }
}

export type Pages = ReturnType<typeof followPages>
