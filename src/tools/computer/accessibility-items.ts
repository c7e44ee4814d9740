import { fieldsOf, isRecord } from '../../shared/read-value.js'
import { FORMAT_ERROR, RESPONSE_SIZE_ERROR } from './computer-errors.js'

export const MAX_AX_VALUE_BYTES = 8 * 1024 * 1024
export const MAX_ITEMS_DEFAULT = 300
export const SECURE_ROLE = 'AXSecureTextField'
/** Their value can be set, and a snapshot shows them even when they are nameless and empty. */
export const TEXT_ROLES = new Set(['AXTextField', 'AXTextArea', 'AXSearchField', 'AXComboBox', SECURE_ROLE])
const ROLES = new Set([
  ...TEXT_ROLES,
  'AXButton',
  'AXCheckBox',
  'AXRadioButton',
  'AXPopUpButton',
  'AXMenuButton',
  'AXMenuItem',
  'AXMenuBarItem',
  'AXLink',
  'AXStaticText',
  'AXSlider',
  'AXIncrementor',
  'AXTab',
  'AXCell',
  'AXRow',
  'AXImage',
  'AXDisclosureTriangle',
  'AXHeading',
])
/** A text inside one of these often only repeats its name. */
const LABELLED_ROLES = new Set(['AXButton', 'AXLink', 'AXCell'])

/** In screen points. */
export interface Bounds {
  x: number
  y: number
  w: number
  h: number
}

export interface ElementItem {
  role: string
  subrole: string
  name: string
  value: string
  bounds: Bounds | null
  enabled: boolean
  focused: boolean
  secure: boolean
}

/** An element of a snapshot. */
export interface ComputerItem extends ElementItem {
  ref: string
  bounds: Bounds
}

type AccessibilityRow = Record<string, unknown>

export function parseAnswer(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(FORMAT_ERROR)
  }
}

export const wholeWithin = (value: number, least: number, most: number, fallback: number) =>
  Number.isFinite(value) ? Math.min(most, Math.max(least, Math.floor(value))) : fallback

/** Never trims, normalises or cuts: the agent may write a value back. */
function clean(value: unknown) {
  const text = value === undefined || typeof value === 'object' ? '' : String(value)
  if (Buffer.byteLength(text) > MAX_AX_VALUE_BYTES) throw new Error(RESPONSE_SIZE_ERROR)
  return text
}

function boundsOf(row: AccessibilityRow): Bounds | null {
  const { x, y, w, h } = fieldsOf(row.bounds)
  const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)
  return isFiniteNumber(x) && isFiniteNumber(y) && isFiniteNumber(w) && isFiniteNumber(h) ? { x, y, w, h } : null
}

export function rowToItem(row: unknown): ElementItem | null {
  if (!isRecord(row) || !row.role) return null
  return {
    role: clean(row.role),
    subrole: clean(row.subrole),
    name: clean(row.title) || clean(row.description) || clean(row.help) || clean(row.roleDescription),
    value: clean(row.value),
    bounds: boundsOf(row),
    enabled: row.enabled !== false,
    focused: row.focused === true,
    secure: row.role === SECURE_ROLE || row.subrole === SECURE_ROLE,
  }
}

/** The script compares identities as JSON text: the order of the keys matters. */
const identityOf = (row: AccessibilityRow) => ({
  role: row.role ?? '',
  subrole: row.subrole ?? '',
  title: row.title ?? '',
  description: row.description ?? '',
  help: row.help ?? '',
  roleDescription: row.roleDescription ?? '',
  bounds: row.bounds ?? null,
})

function shownElement(row: AccessibilityRow) {
  const item = ROLES.has(String(row.role)) && rowToItem(row)
  if (!item) return []
  const { role, name, value, bounds } = item
  if (!bounds || bounds.w <= 0 || bounds.h <= 0) return []
  if (role === 'AXImage' && !clean(row.description)) return []
  if (!name && !value && !TEXT_ROLES.has(role)) return []
  const path: unknown[] | null = Array.isArray(row.path) ? row.path : null
  return [{ row, path, item: { ...item, bounds } }]
}

/** Turns the rows of a snapshot into numbered items, each with what the script needs to find it again. */
export function readRows(rows: unknown, maxItems = MAX_ITEMS_DEFAULT) {
  if (!Array.isArray(rows)) throw new Error(FORMAT_ERROR)
  const shown = rows.filter(isRecord).flatMap(shownElement)
  const labels = new Map(
    shown.flatMap(({ item, path }) => (path && LABELLED_ROLES.has(item.role) ? [[path.join(), item.name]] : [])),
  )
  const kept = shown.filter(({ row, path, item: { role, name } }) => {
    if (role !== 'AXStaticText' || !name) return true
    if (LABELLED_ROLES.has(String(row.parentRole)) && clean(row.parentName) === name) return false
    return !path?.length || labels.get(path.slice(0, -1).join()) !== name
  })
  const limit = wholeWithin(maxItems, 0, Number.POSITIVE_INFINITY, MAX_ITEMS_DEFAULT)
  const entries = kept.slice(0, limit).map(({ row, path, item }, index) => ({
    item: { ref: `c${index + 1}`, ...item } satisfies ComputerItem,
    path,
    identity: identityOf(row),
  }))
  return { entries, truncated: kept.length > limit }
}

/** The items of a JSON list of rows. */
export function parseAxItems(text: string, { maxItems = MAX_ITEMS_DEFAULT } = {}) {
  const { entries, truncated } = readRows(parseAnswer(text), maxItems)
  return { items: entries.map(({ item }) => item), truncated }
}
