/** A node as `Accessibility.getFullAXTree` returns it. The work browser adds the position of its frame. */
export interface AxNode {
  nodeId: string
  parentId?: string
  childIds?: string[]
  ignored?: boolean
  role?: { value?: unknown }
  name?: { value?: unknown }
  value?: { value?: unknown }
  properties?: { name: string; value?: { value?: unknown } }[]
  backendDOMNodeId?: number
  frame?: string
}

export type AxProps = Record<string, unknown>

export interface AxItem {
  /** Provisional: callers replace it with a reference of their own. */
  ref: string
  role: string
  name: string
  props: AxProps
  backendDOMNodeId?: number
  frame?: string
}

export interface CompactOptions {
  maxItems?: number
  interactiveOnly?: boolean
  maxDepth?: number
  rootNodeId?: string
  /** Searches a text's whole name for a letter or digit, not only the part that is listed. */
  wholeText?: boolean
  /** Shared by all lists of the same kind: what has opened on a page since its first one is cut last. */
  seen?: SeenElements
}

/** By node id: the later an element was first listed, the higher its number. What the page began with has 0. */
export type SeenElements = Map<string, number>

const MAX_NAME = 80
export const MAX_VALUE = 120
/** Whoever changes a word in a long text must have read all of it. */
const MAX_FOCUSED_VALUE = 10_000
/** The entries of a month with its weekdays. */
const MAX_CALENDAR = 60
const roles = (list: string): ReadonlySet<string> => new Set(list.split(' '))

/** Chromium has used both names. */
const PICTURE_ROLES = roles('img image')
export const PASSIVE_ROLES = roles('StaticText cell heading img image')
export const INTERACTIVE_ROLES = roles(
  'button link textbox searchbox checkbox radio combobox listbox option menuitem tab switch slider columnheader ' +
    'spinbutton Date DateTime InputTime ColorWell gridcell',
)
export const KEEP_ROLES: ReadonlySet<string> = new Set([...INTERACTIVE_ROLES, ...PASSIVE_ROLES])
/** What is inside these cannot be operated alone, and shows as their value. */
const VALUE_HOST_ROLES = roles('textbox searchbox spinbutton Date DateTime InputTime')
/** A text or a picture in these repeats their name. */
const NAME_PARENT_ROLES = roles('link button heading cell columnheader option tab menuitem gridcell')
const TABLE_ROLES = roles('table grid treegrid')
const NO_FALLBACK_ROLES = roles('RootWebArea Iframe IframePresentational')
const PROP_KEYS = roles('checked selected expanded disabled focused level pressed required invalid')

export const axRole = (node?: AxNode) => String(node?.role?.value ?? '')

/** A rich-text editor is often a bare editable box, which has no role and would not be listed. */
export function roleOf(node: AxNode) {
  const has = (property: string) => node.properties?.some(({ name, value }) => name === property && value?.value)
  return axRole(node) === 'generic' && has('editable') && has('focusable') ? 'textbox' : axRole(node)
}

const wholeName = (node: AxNode) =>
  String(node.name?.value ?? '')
    .replace(/\s+/g, ' ')
    .trim()

/** The last sign shows that there is more. */
const cut = (text: string, most: number) => (text.length > most ? `${text.slice(0, most - 1)}…` : text)

const axName = (node: AxNode) => cut(wholeName(node), MAX_NAME)

/** Pages use their elements again, for another row for instance: one that is read anew must still be what was listed. */
export const isStill = ({ role, name }: Pick<AxItem, 'role' | 'name'>, node?: AxNode) =>
  node !== undefined && !node.ignored && roleOf(node) === role && axName(node) === name

/** `shown` is the text in a field, where that is more reliable than the value. */
export function readProps(node: AxNode, shown?: string): AxProps {
  const props: AxProps = {}
  for (const property of node.properties ?? []) {
    const value = property.value?.value
    if (!PROP_KEYS.has(property.name) || value == null || value === false || value === 'false') continue
    props[property.name] = value === 'true' ? true : value
  }
  const value = shown ?? node.value?.value
  if (value != null && value !== '') props.value = cut(String(value), props.focused ? MAX_FOCUSED_VALUE : MAX_VALUE)
  return props
}

/** The protocol lists a tree level by level. This is the order in which a page is read. */
export function inTreeOrder<Node extends AxNode>(nodes: readonly Node[]) {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  const pending = nodes.filter(({ parentId = '' }) => !byId.has(parentId)).reverse()
  const ordered: Node[] = []
  for (let node = pending.pop(); node; node = pending.pop()) {
    ordered.push(node)
    for (const id of node.childIds?.toReversed() ?? []) {
      const child = byId.get(id)
      if (child) pending.push(child)
      byId.delete(id)
    }
  }
  return ordered
}

const has = (node: AxNode, property: string, expected: unknown) =>
  node.properties?.some(({ name, value }) => name === property && value?.value === expected) ?? false

/**
 * What has opened since the page was first listed: the latest first, and controls before texts. Of tables only small ones
 * count, as calendars are: the rows of others are often drawn anew.
 */
function findOpened(root: string, places: ReadonlyMap<string, AxNode[]>, seen: SeenElements) {
  const added = [...places.keys()].filter((place) => !seen.has(place))
  // Another document, or another page of the same one.
  if (!seen.has(root) || added.length > Math.max(places.size, seen.size) / 2) seen.clear()
  const next = seen.size
  for (const place of [root, ...places.keys()]) if (!seen.has(place)) seen.set(place, next)
  return [...places]
    .filter(([place, { length }]) => seen.get(place)! > 0 && length <= MAX_CALENDAR)
    .sort(([one], [other]) => seen.get(other)! - seen.get(one)!)
    .flatMap(([, elements]) => elements)
}

/**
 * Reduces an accessibility tree, in reading order, to what can be read and operated. When it must cut, the choices of
 * closed lists go first, and then table contents.
 */
export function compactAxTree(
  nodes: readonly AxNode[],
  {
    maxItems = 300,
    interactiveOnly = false,
    maxDepth = Infinity,
    rootNodeId,
    wholeText = false,
    seen,
  }: CompactOptions = {},
): { items: AxItem[]; truncatedCount: number } {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  const parentOf = ({ parentId }: AxNode) => (parentId === undefined ? undefined : byId.get(parentId))

  /** What number fields show. Without limits of their own, their value is 0 for the browser. */
  const shown = new Map<AxNode, string>()
  for (const node of nodes) {
    if (node.ignored || !node.properties?.some(({ name }) => name === 'editable')) continue
    let field = parentOf(node)
    while (field && axRole(field) !== 'spinbutton') field = parentOf(field)
    if (field) shown.set(field, (shown.get(field) ?? '') + (axRole(node) === 'StaticText' ? wholeName(node) : ''))
  }

  /** 0: outside tables, 1: controls in tables, 2: their contents, 3: choices of closed lists, whose value is listed anyway. */
  const tiers = new Map<AxNode, number>()
  /** By node id: each outermost table with what is listed of it, and each element outside tables. */
  const places = new Map<string, AxNode[]>()
  /** Cells with a control in them. All that they hold is listed in their place. */
  const withControl = new Set<AxNode>()
  const isPassive = (node: AxNode) => PASSIVE_ROLES.has(axRole(node))
  let lastRole = ''

  function list(node: AxNode) {
    const role = axRole(node)
    const isFocusable = has(node, 'focusable', true)
    const isNamedStop = isFocusable && wholeName(node) !== ''
    if (node.ignored || withControl.has(node)) return
    if (!KEEP_ROLES.has(role) && (!isNamedStop || NO_FALLBACK_ROLES.has(role))) return
    if (interactiveOnly && !INTERACTIVE_ROLES.has(role) && !isNamedStop) return
    const isPicture = PICTURE_ROLES.has(role)
    const isContent = isPicture || role === 'StaticText'
    let steps = 0
    let depth = node.nodeId === rootNodeId ? 0 : undefined
    let place = node
    const cells: AxNode[] = []
    for (let above = parentOf(node); above; above = parentOf(above)) {
      steps += 1
      // An editor's text can hold controls, such as a picture's caption. Its links can't be focused.
      if (VALUE_HOST_ROLES.has(axRole(above)) && !(isFocusable && has(above, 'editable', 'richtext'))) return
      const isNamed = isContent && tiers.has(above) && NAME_PARENT_ROLES.has(axRole(above))
      if (isNamed && ((isPicture && steps === 1) || axName(above).includes(axName(node)))) return
      if (axRole(above) === 'cell' && above.nodeId !== rootNodeId) cells.push(above)
      if (TABLE_ROLES.has(axRole(above))) place = above
      if (above.nodeId === rootNodeId) depth = steps
    }
    if (rootNodeId === undefined) depth = steps
    if (depth === undefined || depth > maxDepth) return
    // Bullets and icons.
    if (isContent && !/[\p{L}\p{N}\p{Sc}%]/u.test(wholeText ? wholeName(node) : axName(node))) return
    if (!isPassive(node)) for (const cell of cells) withControl.add(cell)
    if (role !== 'option') lastRole = role
    else if (lastRole === 'combobox') return void tiers.set(node, 3)
    tiers.set(node, place === node ? 0 : isPassive(node) ? 2 : 1)
    const elements = places.get(place.nodeId) ?? []
    elements.push(node)
    places.set(place.nodeId, elements)
  }

  // Which cells are listed depends on the controls in them, and which texts on the names around them.
  for (const node of nodes) if (!isPassive(node)) list(node)
  for (const node of nodes) if (isPassive(node)) list(node)
  const candidates = [0, 1, 2, 3].flatMap((tier) => nodes.filter((node) => tiers.get(node) === tier))
  const opened = seen && maxDepth === Infinity ? findOpened(nodes[0]?.nodeId ?? '', places, seen) : []
  // Beside a long list that has opened, the page's own menus must stay.
  const kept = new Set(opened.slice(0, maxItems / 2))
  for (const node of candidates) if (kept.size < maxItems) kept.add(node)
  const items = nodes
    .filter((node) => kept.has(node))
    .map((node, index) => ({
      ref: `ref_${index + 1}`,
      role: axRole(node),
      name: axName(node),
      props: readProps(node, shown.get(node)),
      backendDOMNodeId: node.backendDOMNodeId,
      ...(node.frame !== undefined && { frame: node.frame }),
    }))
  return { items, truncatedCount: candidates.length - items.length }
}
