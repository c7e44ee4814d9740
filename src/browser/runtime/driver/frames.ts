import type { Protocol } from 'devtools-protocol'
import type { PageCommand } from './command.js'
import { type FrameEntry, type FrameOwner, type FrameTarget, MAIN_FRAME, MAIN_SESSION } from './frame.js'
import { FIND_BY_SELECTOR, invocation } from './page-functions.js'
import { refusal, unlessEnded } from './refusals.js'

const MAX_FRAMES = 20
const MAX_SELECTOR_CANDIDATES = 20

/** The main frame first, then the other frames of its process, then cross-site frames. Orphans are left out. */
export async function frameList(command: PageCommand): Promise<FrameEntry[]> {
  const found = new Map<string, { frame: Protocol.Page.Frame; sessionId: string }>()
  function walk({ frame, childFrames = [] }: Protocol.Page.FrameTree, sessionId: string) {
    if (found.size >= MAX_FRAMES || found.has(frame.id)) return
    found.set(frame.id, { frame, sessionId })
    for (const child of childFrames) walk(child, sessionId)
  }
  const main = (await command.send('Page.getFrameTree', {})).frameTree
  walk(main, MAIN_SESSION)
  for (const [sessionId, ready] of command.page.children) {
    if (found.size >= MAX_FRAMES) break
    await command.page.interruptible(ready, command.signal, sessionId)
    const child = await command.send('Page.getFrameTree', {}, sessionId).catch(unlessEnded)
    if (child) walk(child.frameTree, sessionId)
  }

  const owners = new Map<string, FrameOwner>()
  for (const [frameId, { frame }] of found) {
    const parent = found.get(frame.parentId ?? '')
    if (!parent) continue
    const { sessionId } = parent
    const owner = await command.send('DOM.getFrameOwner', { frameId }, sessionId).catch(unlessEnded)
    if (owner) owners.set(frameId, { backendNodeId: owner.backendNodeId, sessionId, frameId: parent.frame.id })
  }
  return [...found].flatMap(([frameId, { frame, sessionId }]) => {
    const chain: FrameOwner[] = []
    for (let owner = owners.get(frameId); owner; owner = owners.get(owner.frameId)) chain.push(owner)
    const reachesMain = (chain.at(-1)?.frameId ?? frameId) === main.frame.id
    return reachesMain ? [{ frameId, sessionId, documentId: frame.loaderId, url: frame.url, owners: chain }] : []
  })
}

export async function isolatedWorld(command: PageCommand, { frameId, sessionId }: FrameEntry, worldName: string) {
  const request = { frameId, worldName, grantUniveralAccess: true }
  const { executionContextId } = await command.send('Page.createIsolatedWorld', request, sessionId)
  return { sessionId, contextId: executionContextId, isolated: true } satisfies FrameTarget
}

/** Finds a frame by its id, its address, or a part of an iframe's address that no other has. */
export async function frameTarget(command: PageCommand, text?: string): Promise<FrameTarget> {
  if (!text) return MAIN_FRAME
  const frames = await frameList(command)
  const partly = frames.slice(1).filter(({ url }) => url.includes(text))
  const frame =
    frames.find(({ frameId }) => frameId === text) ??
    frames.find(({ url }) => url === text) ??
    (partly.length === 1 ? partly[0] : undefined)
  if (!frame) throw refusal('frame_not_found')
  const target =
    command.page.contextOf(frame.frameId) ?? (await isolatedWorld(command, frame, 'wrenfield-frame').catch(unlessEnded))
  if (!target) throw refusal('frame_unsupported')
  return { ...target, frameId: frame.frameId }
}

/**
 * The frame in which the agent's own code runs. A page may have moved to another one since the call, or hold it, so the
 * code is bound to a document, and then the address of that is checked.
 */
export async function codeTarget(command: PageCommand, text?: string): Promise<FrameTarget> {
  const { mayRunCode } = command
  if (!mayRunCode) return frameTarget(command, text)
  const target = await frameTarget(command, text || (await frameList(command))[0]?.frameId)
  const frames = await frameList(command)
  const frame = frames.find(({ frameId }) => frameId === target.frameId)
  if (!frame) throw refusal('frame_not_found')
  // A frame without an address of its own belongs to the page around it.
  const around = frame.owners.map((owner) => frames.find(({ frameId }) => frameId === owner.frameId))
  if (![frame, ...around].every((entry) => entry && mayRunCode(entry.url))) throw refusal('code_not_allowed')
  return target
}

/** The first visible match in a frame, else its first match. An invalid selector finds nothing. */
export async function backendNodeForSelector(command: PageCommand, frame: FrameEntry, selector: string) {
  try {
    const world = await isolatedWorld(command, frame, 'wrenfield-selector')
    const found = await command.evalObject(invocation(FIND_BY_SELECTOR, selector, MAX_SELECTOR_CANDIDATES), world)
    if (!found) return undefined
    return (await command.send('DOM.describeNode', { objectId: found.objectId }, frame.sessionId)).node.backendNodeId
  } catch (error) {
    return unlessEnded(error)
  }
}
