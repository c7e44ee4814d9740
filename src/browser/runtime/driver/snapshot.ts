/*
 * Turns a tab's accessibility trees into a list of elements with refs and the text of it. A look
 * first notes the rows of each frame, then joins the frames' nodes into one list, compacts that,
 * and issues refs for what is left. Long tables may be read in part at first, and a whole read
 * follows if the result has unread items. Refs are issued only if the page's generation is still
 * that of the start. What was seen, and the recorded snapshots, last from one call of an observer
 * to the next.
 */
import { type AxNode, compactAxTree, inTreeOrder, roleOf, type SeenElements } from '../../../tools/ax-tree.js'
import { NOTE_ROWS, ROWS_WORLD } from '../../../tools/rows.js'
import { HAS_UNDRAWN_ROWS, UNDRAWN_ROWS } from '../../../tools/undrawn-rows.js'
import { createSnapshotStore } from '../snapshot-store.js'
import type { BrowserSnapshot, BrowserSnapshotItem, SnapshotOptions } from '../tab-driver.js'
import type { PageCommand } from './command.js'
import type { FrameEntry } from './frame.js'
import { backendNodeForSelector, frameList, isolatedWorld } from './frames.js'
import { isUnread, partlyReadTable, readElement, readWithoutLongTable, type SerializedNode } from './long-tables.js'
import { nodeOf } from './refs.js'
import { endsCommand, hasCode, messageFor, refusal, unlessEnded } from './refusals.js'

const MAX_FRAME_ADDRESS = 160
const CUT =
  '\n(요소가 더 있어요. 닫힌 목록의 선택지와 표 안의 글부터 뺐어요. 개수나 합계를 내기 전에 나머지도 읽으세요: selector로 좁히거나, browser_act의 evaluate로 표의 글을 한 번에 읽으면 돼요.)'
const CELL_ROLES = ['cell', 'gridcell']

async function readFrame(command: PageCommand, frame: FrameEntry, position: number, isWhole: boolean) {
  const { frameId, sessionId } = frame
  // The short read may fail or return nothing; either way the full tree is read. Only errors that
  // `unlessEnded` throws again stop it.
  const read =
    (isWhole ? undefined : await readWithoutLongTable(command, frame).catch(unlessEnded)) ??
    (await command.send('Accessibility.getFullAXTree', { frameId }, sessionId)).nodes
  return arrange(read, frame, position)
}

/** In reading order. Node ids are unique only within a document, so they get its id as a prefix. */
function arrange(read: AxNode[], { documentId }: FrameEntry, position: number) {
  // Changed in place: a long table has tens of thousands of them.
  const nodes = inTreeOrder<AxNode>(read)
  for (const node of nodes) {
    // The index in the frame list, as text: `readPage` compares it, and `readItems` turns it back
    // into the frame.
    node.frame = String(position)
    if (node.role) node.role.value = roleOf(node)
    node.nodeId = `${documentId}:${node.nodeId}`
    // Must get the same prefix as the ids, or the links break: in document D, node 5 below node 2
    // becomes `D:5` below `D:2`. A root without a parent stays without one.
    node.parentId &&= `${documentId}:${node.parentId}`
  }
  return nodes
}

/** Every frame's nodes follow directly after its iframe element. */
async function readPage(command: PageCommand, frames: FrameEntry[], isWhole: boolean) {
  // Without the main frame there is no snapshot, so its error is not caught. An iframe that can't
  // be read adds no nodes.
  let nodes = await readFrame(command, frames[0]!, 0, isWhole)
  for (const [position, frame] of frames.entries()) {
    const [owner] = frame.owners
    if (!owner) continue
    const inner = (await readFrame(command, frame, position, isWhole).catch(unlessEnded)) ?? []
    const ownerFrame = String(frames.findIndex(({ frameId }) => frameId === owner.frameId))
    // The node number alone is not enough, since frames of other sites may use the same one. An
    // owner at index 4 puts the inner nodes at 5; without a match they go to the end. A parent
    // frame must therefore come before its children in the list.
    const slot = nodes.findIndex((node) => node.frame === ownerFrame && node.backendDOMNodeId === owner.backendNodeId)
    const at = slot < 0 ? nodes.length : slot + 1
    nodes = nodes.slice(0, at).concat(inner, nodes.slice(at))
  }
  return nodes
}

async function findScope(command: PageCommand, frames: FrameEntry[], { ref, selector = '' }: SnapshotOptions) {
  const known = ref ? command.page.refs.get(ref) : undefined
  for (const [position, frame] of frames.entries()) {
    // A ref counts only in its own frame, and an unknown one matches no frame. With a selector
    // alone, the first frame that has a match wins.
    if (ref && (known?.frame.frameId !== frame.frameId || known.frame.sessionId !== frame.sessionId)) continue
    const backendNodeId = known?.backendNodeId ?? (await backendNodeForSelector(command, frame, selector))
    if (backendNodeId !== undefined) return { frame, position, backendNodeId }
  }
  return undefined
}

function isInside(nodes: AxNode[], { parentId }: AxNode, ancestorId: string) {
  const parents = new Map(nodes.map((node) => [node.nodeId, node.parentId]))
  // Starts at the parent, so a node is not inside itself.
  for (let id = parentId; id !== undefined; id = parents.get(id)) if (id === ancestorId) return true
  return false
}

/** An element's nodes, among others. Undefined when it is gone. */
async function readScope(
  command: PageCommand,
  { frame, position, backendNodeId }: { frame: FrameEntry; position: number; backendNodeId: number },
  isWhole: boolean,
) {
  const nodes = (await readFrame(command, frame, position, isWhole).catch(unlessEnded)) ?? []
  const root = nodes.find((node) => node.backendDOMNodeId === backendNodeId)
  const table = partlyReadTable(nodes)
  // The plain case: no table was cut short, or the element lies outside it. An element that wasn't
  // found may be in the part left out, and one inside the table may lack contents, so both are
  // read by themselves below.
  if (table === undefined || (root && !isInside(nodes, root, table))) return root && { nodes, rootNodeId: root.nodeId }
  const read = await readElement(command, frame, backendNodeId)
  // Shows the table instead; `readCompacted` reads everything if an item of it is unread.
  if (!read) return { nodes, rootNodeId: table }
  const inside = arrange(read, frame, position)
  const [element] = inside
  if (!element) return undefined
  // When too much is in it, a table's contents are the first to be left out.
  element.parentId = table
  // Of the outer nodes only the table is kept, as the parent that the element has just been given.
  return { nodes: nodes.filter(({ nodeId }) => nodeId === table).concat(inside), rootNodeId: element.nodeId }
}

async function readCompacted(command: PageCommand, frames: FrameEntry[], options: SnapshotOptions, seen: SeenElements) {
  const { ref, selector, interactive: interactiveOnly, maxDepth } = options
  const isScoped = Boolean(ref || selector)
  // Searched once, for both the short and the whole read.
  const scope = isScoped ? await findScope(command, frames, options) : undefined
  async function read(isWhole: boolean) {
    if (!isScoped) return compactAxTree(await readPage(command, frames, isWhole), { interactiveOnly, maxDepth, seen })
    const found = scope && (await readScope(command, scope, isWhole))
    if (!found) throw refusal(ref ? 'stale_ref' : 'selector_not_found')
    // `seen` is left out here: a look at one element gets no record of earlier looks.
    return compactAxTree(found.nodes, { interactiveOnly, maxDepth, rootNodeId: found.rootNodeId })
  }
  // What is read in part has other depths.
  const short = maxDepth === undefined ? await read(false) : undefined
  return short && !short.items.some(isUnread) ? short : read(true)
}

function render(items: BrowserSnapshotItem[]) {
  const lines = items.flatMap(({ ref, role, name, props, frame }, at) => {
    const state = Object.keys(props).length > 0 ? ` ${JSON.stringify(props)}` : ''
    const line = `${ref ? `[${ref}] ` : ''}${role} ${JSON.stringify(name)}${state}`
    // A heading appears only where the frame changes. The first item is compared with `undefined`,
    // which is also the frame of the main document, so a page without iframes has no headings.
    return frame === items[at - 1]?.frame ? [line] : [frame ? `-- iframe ${frame} --` : '-- 주 문서 --', line]
  })
  return lines.join('\n')
}

async function noteRows(command: PageCommand, frame: FrameEntry) {
  const world = await isolatedWorld(command, frame, ROWS_WORLD)
  // Returns the list's nodes with their backend numbers in the same answer, without a request for
  // each.
  const serializationOptions = { serialization: 'deep', maxDepth: 1 }
  const found = await command.evaluate(NOTE_ROWS, world, { serializationOptions })
  command.hold(found, frame.sessionId)
  const nodes = found.deepSerializedValue!.value as SerializedNode[]
  const others = new Set(nodes.map(({ value }) => nodeOf({ frame, backendNodeId: value.backendNodeId })))
  // At once, as this look may list only a part of the page, or fail.
  command.page.refs.drop((element) => others.has(nodeOf(element)))
}

async function readItems(command: PageCommand, options: SnapshotOptions, seen: SeenElements) {
  const { page } = command
  const { generation } = page
  const frames = await frameList(command)
  // First: what changes while the page is read must not count as seen.
  await Promise.all(frames.map((frame) => noteRows(command, frame).catch(unlessEnded)))
  const [compacted, undrawn] = await Promise.all([
    readCompacted(command, frames, options, seen),
    // A table that draws its rows itself needs scripts.
    command.readAll<boolean>(HAS_UNDRAWN_ROWS),
  ])
  // Must come before `begin`, which marks all known refs as old. Nothing is awaited from here on,
  // so the generation can't change while refs are issued.
  if (page.generation !== generation) throw refusal('stale_ref')

  const issue = page.refs.begin(generation)
  const { url } = page.info()
  const items = compacted.items.map(({ role, name, props, backendDOMNodeId: backendNodeId, frame: position }) => {
    const frame = frames[Number(position)]!
    return {
      ...(backendNodeId !== undefined && { ref: issue({ role, name, backendNodeId, frame, url }) }),
      role,
      name,
      props,
      ...(frame.owners.length > 0 && { frame: frame.url.slice(0, MAX_FRAME_ADDRESS) }),
    }
  })
  const text = render(items)
  const isNarrowed = options.ref || options.selector
  // A narrowed look mentions undrawn rows only if it lists cells; elsewhere the hint would be
  // about a table outside it.
  const showsRows = !isNarrowed || items.some(({ role }) => CELL_ROLES.includes(role))
  const note =
    (compacted.truncatedCount > 0 ? CUT : '') + (undrawn.includes(true) && showsRows ? `\n(${UNDRAWN_ROWS})` : '')
  // Counts UTF-8 bytes, the note included: a Hangul syllable takes 3, so a limit of 300 holds
  // about 100 of them. Zero or no value means no limit.
  if (options.maxChars && Buffer.byteLength(text + note) > options.maxChars) throw refusal('snapshot_too_large')
  return { items, text, note }
}

/** Reads a tab's elements, those in iframes included, and gives each a ref. */
export function createObserver() {
  const store = createSnapshotStore()
  const seen: SeenElements = new Map()
  // Looks at controls only are remembered apart from the full ones.
  const seenControls: SeenElements = new Map()

  return async function observe(command: PageCommand, options: SnapshotOptions = {}): Promise<BrowserSnapshot> {
    const { page } = command
    // Copies the number at the start, whereas `page.generation` below gives the current one.
    const { generation, info } = page
    /** The note belongs to every answer, but is no element whose change is reported. */
    function record(
      { note = '', ...read }: Pick<BrowserSnapshot, 'items' | 'text'> & { note?: string },
      since?: string,
    ) {
      const snapshot = store.record({ ...info(), documentGeneration: page.generation, ...read }, since)
      return { ...snapshot, text: snapshot.text + note }
    }
    const { ref, selector, interactive, maxDepth, maxChars, since } = options
    const isScoped = ref || selector || interactive || maxDepth !== undefined || maxChars !== undefined
    try {
      const read = await readItems(command, options, interactive ? seenControls : seen)
      // A narrowed look leaves elements out on purpose, so it is not compared with the snapshot in
      // `since`.
      return record(read, isScoped ? undefined : since)
    } catch (error) {
      // Nothing behind a dialog can be read. The refs stay, for after its answer.
      if (hasCode(error, 'dialog_open')) return record({ items: [], text: messageFor('dialog_open') })
      // If the page moved on, say from generation 4 to 5, a step's own error only reflects that
      // and becomes `stale_ref`. Errors that end the command keep their code.
      throw page.generation === generation || endsCommand(error) ? error : refusal('stale_ref')
    }
  }
}
