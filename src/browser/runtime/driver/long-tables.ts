import { type AxNode, axRole, compactAxTree, inTreeOrder } from '../../../tools/ax-tree.js'
import type { PageCommand } from './command.js'
import type { FrameEntry } from './frame.js'
import { isolatedWorld } from './frames.js'
import { invocation } from './page-functions.js'

/** A shorter table is read faster in one piece. */
const LEAST_CELLS = 600
/** As many as a snapshot lists. */
const MOST = 300
/** Of a row or a cell. */
const MOST_PARTS = 50
const UNREAD = '\0'

/** Elements that only hold text or a picture. */
const PLAIN =
  'tr, td, tbody, thead, tfoot, caption, colgroup, col, span, div, p, b, strong, i, em, small, u, s, br, hr, wbr, sub, ' +
  'sup, font, code, pre, time, mark, del, ins, abbr, label, ul, ol, li, h1, h2, h3, h4, h5, h6, blockquote, section, ' +
  'form, input[type=hidden], optgroup, script, style, img, svg, g, path, use, circle, rect, line, polyline, polygon, ' +
  'ellipse, defs, text, title'
const CONTROLS = 'a, button, input:not([type=hidden]), select, option, textarea, th'
/** These can make a control of a plain element. */
const MARKED = '[tabindex], [role]:not([role=row], [role=cell])'
/** Their contents are listed in another way. */
const EDITORS = '[contenteditable], [role=textbox], [role=searchbox], [role=spinbutton]'

/**
 * Returns the page's only long table, its first rows and its first controls, and watches for changes. Null when there is
 * none, or when the table holds anything else than the elements above: an unknown kind must not vanish from the list.
 */
const FIND_LONG_TABLE = `(least, most) => {
  if (document.getElementsByTagName('td').length < least || globalThis.failures > 2) return null
  const isLong = (table) => table.getElementsByTagName('td').length >= least
  const [table, another] = [...document.getElementsByTagName('table')].filter(isLong)
  if (!table || another || table.matches('[role]') || table.isContentEditable) return null
  if (document.querySelector('[aria-owns]') || table.querySelector('${EDITORS}, :not(${PLAIN}, ${CONTROLS})')) return null
  const all = [...table.getElementsByTagName('*')]
  const rows = all.filter((element) => element.localName === 'tr')
  // A table's sections may be written in another order than they are shown in.
  if (all.some((element) => element.shadowRoot) || rows.some((row, at) => row !== table.rows[at])) return null
  let cells = 0
  const first = rows.filter((row) => cells <= most && row.offsetHeight && (cells += row.cells.length))
  globalThis.failures = (globalThis.failures ?? 0) + 1
  globalThis.hasChanged = false
  globalThis.observer?.disconnect()
  globalThis.observer = new MutationObserver(() => { globalThis.hasChanged = true })
  observer.observe(document, { subtree: true, childList: true, characterData: true })
  // Choices are listed last, and must not take the place of other controls.
  const left = { true: most, false: most }
  const controls = [...table.querySelectorAll('${CONTROLS}, ${MARKED}')]
  return [table, [table.caption, ...first].filter(Boolean), controls.filter((part) => left[part.localName === 'option']-- >= 0)]
}`

/** Without a success in between, the document is read whole at once from the fourth time on. */
const IS_UNCHANGED = `observer.disconnect(), hasChanged ? false : !(globalThis.failures = 0)`

export interface SerializedNode {
  value: { backendNodeId: number }
}
interface SerializedList {
  value: SerializedNode[]
}

/** Marks what was not read. A snapshot that would list it has to read the whole page. */
export const isUnread = ({ name }: { name: string }) => name === UNREAD

/** The node of the table that was read in part, if there is one. */
export const partlyReadTable = (nodes: AxNode[]) => nodes.find(({ name }) => name?.value === UNREAD)?.parentId

/** Reads one element of a table with all that is in it. Undefined for a section, which is nearly the whole table. */
export async function readElement(command: PageCommand, { frameId, sessionId }: FrameEntry, backendNodeId: number) {
  const request = { backendNodeId, fetchRelatives: false }
  const nodes: AxNode[] = (await command.send('Accessibility.getPartialAXTree', request, sessionId)).nodes.slice(0, 1)
  if (nodes[0]?.childIds && nodes[0].childIds.length > MOST_PARTS) return undefined
  for (const node of nodes) {
    if (!node.childIds?.length || axRole(node) === 'StaticText') continue
    nodes.push(...(await command.send('Accessibility.getChildAXNodes', { id: node.nodeId, frameId }, sessionId)).nodes)
  }
  return nodes
}

const unread = (role: string, parentId: string): AxNode => ({
  nodeId: `unread ${role}`,
  parentId,
  role: { value: role },
  name: { value: UNREAD },
})

/**
 * Reads a frame without most of its long table, whose thousands of cells a snapshot would leave out anyway. Undefined
 * when the frame has to be read whole.
 */
export async function readWithoutLongTable(command: PageCommand, frame: FrameEntry): Promise<AxNode[] | undefined> {
  const { frameId, sessionId } = frame
  const world = await isolatedWorld(command, frame, 'wrenfield-tables')
  const serializationOptions = { serialization: 'deep', maxDepth: 2 }
  const found = await command.evaluate(invocation(FIND_LONG_TABLE, LEAST_CELLS, MOST), world, { serializationOptions })
  command.hold(found, sessionId)
  if (!found.objectId) return undefined
  const [table, first, controls] = found.deepSerializedValue!.value as [SerializedNode, SerializedList, SerializedList]

  const nodes = new Map<string, AxNode>()
  const add = (node: AxNode) => void nodes.set(node.nodeId, node)

  async function readChildren({ nodeId }: AxNode): Promise<void> {
    const children = (await command.send('Accessibility.getChildAXNodes', { id: nodeId, frameId }, sessionId)).nodes
    const added = children.filter((child) => !nodes.has(child.nodeId))
    added.forEach(add)
    await readBelow(added)
  }
  /** A text's own parts, its lines, are never listed. */
  const readBelow = (above: AxNode[]) =>
    Promise.all(
      above
        .filter((node) => node.backendDOMNodeId !== table.value.backendNodeId && axRole(node) !== 'StaticText')
        .filter(({ childIds = [] }) => childIds.some((id) => !nodes.has(id)))
        .map(readChildren),
    )
  const readEach = (list: SerializedList) =>
    Promise.all(
      list.value.map(async ({ value: { backendNodeId } }) => {
        const request = { backendNodeId, fetchRelatives: false }
        return (await command.send('Accessibility.getPartialAXTree', request, sessionId)).nodes[0] as AxNode
      }),
    )

  const { node: root } = await command.send('Accessibility.getRootAXNode', { frameId }, sessionId)
  add(root)
  await readBelow([root])
  const owner = [...nodes.values()].find((node) => node.backendDOMNodeId === table.value.backendNodeId)
  if (!owner || axRole(owner) !== 'table') return undefined
  const { nodeId: parentId } = owner

  // Controls are listed before a table's contents, wherever in it they are.
  const single = (await readEach(controls)).map((node) => ({ ...node, parentId, childIds: [] }))
  const cells = unread('cell', parentId)
  const rest =
    single.filter((node) => axRole(node) !== 'option').length > MOST ? [unread('button', parentId), cells] : [cells]
  const withTable = (rows: AxNode[]) => {
    const others = [...single.filter(({ nodeId }) => !nodes.has(nodeId)), ...rest]
    const children = [...rows, ...others]
    return [...nodes.values(), ...others].map((node) =>
      node === owner ? { ...owner, childIds: children.map(({ nodeId }) => nodeId) } : node,
    )
  }

  let read = withTable([])
  // There is room for more than controls: for the contents of the first rows.
  if (compactAxTree(inTreeOrder(read), { maxItems: MOST }).items.some(isUnread)) {
    const rows = (await readEach(first)).map((row) => ({ ...row, parentId }))
    rows.forEach(add)
    await readBelow(rows)
    read = withTable(rows)
  }
  return (await command.read<boolean>(IS_UNCHANGED, world)) ? read : undefined
}
