import type { MenuItem } from '../../shell.js'
import type { EditCommand, KeyInput, MenuLine } from './protocol.js'

type Role = NonNullable<MenuItem['role']>
/** Roles that need native windows, and so are disabled here. */
const SYSTEM_ROLES = ['about', 'services', 'hide', 'hideOthers', 'unhide', 'minimize', 'zoom', 'front'] as const
export type MenuRole = EditCommand | 'togglefullscreen'
const isEnabled = ({ enabled, role }: MenuItem) => enabled !== false && !SYSTEM_ROLES.some((one) => one === role)

const ROLE_KEYS: Partial<Record<Role, string>> = {
  togglefullscreen: 'F11',
  undo: 'CmdOrCtrl+Z',
  redo: 'CmdOrCtrl+Shift+Z',
  cut: 'CmdOrCtrl+X',
  copy: 'CmdOrCtrl+C',
  paste: 'CmdOrCtrl+V',
  selectAll: 'CmdOrCtrl+A',
}
/** Pages handle the shortcuts of these themselves. */
const LEFT_TO_PAGES = new Set<Role>(['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'])

const KEY_NAMES: Record<string, string> = {
  plus: '+',
  space: ' ',
  esc: 'escape',
  return: 'enter',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
  numadd: 'num+',
  numsub: 'num-',
}

/**
 * Returns true if a key press matches a shortcut such as "CmdOrCtrl+Shift+K". Letters also match by key position, for
 * Korean layouts.
 */
export function matchesShortcut(shortcut: string, { key, code, location, modifiers }: KeyInput, mac = false): boolean {
  const parts = shortcut.toLowerCase().split('+')
  const wanted = parts.pop() || '+'
  const name = KEY_NAMES[wanted] ?? wanted
  const has = (...names: string[]) => names.some((part) => parts.includes(part))
  const command = has('cmdorctrl', 'commandorcontrol')
  if (modifiers.ctrl !== (has('ctrl', 'control') || (command && !mac))) return false
  if (modifiers.meta !== (has('cmd', 'command', 'super', 'meta') || (command && mac))) return false
  if (modifiers.alt !== has('alt', 'option')) return false
  const typed = location === 3 && /^[+-]$/.test(key) ? `num${key}` : key.toLowerCase()
  const place = /^Key[A-Z]$/.test(code) ? code.slice(3).toLowerCase() : /^Digit\d$/.test(code) ? code.slice(5) : ''
  // Typing a symbol may itself need Shift.
  const isSign = name.length === 1 && !/[a-z0-9 ]/.test(name)
  if (!isSign && modifiers.shift !== has('shift')) return false
  return typed === name || (place !== '' && place === name)
}

const shortcutText = (shortcut: string) =>
  shortcut.replace(/CmdOrCtrl|CommandOrControl/i, 'Ctrl').replace(/\+Plus$/i, '++')

/** The application menu: the items that the page draws, and the action of each item and shortcut. */
export function createAppMenu(doRole: (role: MenuRole) => void, { platform = process.platform as string } = {}) {
  let items = new Map<number, MenuItem>()
  let lines: MenuLine[] = []

  const choose = (item: MenuItem) => {
    if (!isEnabled(item)) return
    if (item.click) item.click()
    else if (item.role && !item.submenu) doRole(item.role as MenuRole)
  }

  const lineOf = (item: MenuItem): MenuLine => {
    const id = items.size + 1
    items.set(id, item)
    const shortcut = item.accelerator ?? (item.role && ROLE_KEYS[item.role]) ?? ''
    return {
      id,
      // The platform's own labels are English.
      label: item.label ?? item.role ?? '',
      shortcut: shortcutText(shortcut),
      role: item.role,
      kind: item.submenu ? 'submenu' : (item.type ?? 'normal'),
      enabled: isEnabled(item),
      checked: item.checked === true,
      lines: linesOf(item.submenu ?? []),
    }
  }
  const linesOf = (some: readonly MenuItem[]): MenuLine[] => {
    const all = some.map((item) => ({ item, line: lineOf(item) }))
    return all.filter(({ item }) => item.visible !== false).map(({ line }) => line)
  }

  return {
    set(template: readonly MenuItem[] | null) {
      items = new Map()
      lines = linesOf(template ?? [])
    },
    lines: () => lines,
    choose(id: number) {
      const item = items.get(id)
      if (item) choose(item)
    },
    /** Runs the menu item with this shortcut. Returns true if there is one; the page then doesn't receive the key. */
    press(key: KeyInput): boolean {
      for (const item of items.values()) {
        if (item.role && LEFT_TO_PAGES.has(item.role) && !item.click) continue
        const shortcut = item.accelerator ?? (item.role && ROLE_KEYS[item.role])
        if (!shortcut || !matchesShortcut(shortcut, key, platform === 'darwin')) continue
        choose(item)
        return true
      }
      return false
    },
  }
}
