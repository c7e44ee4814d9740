import type { FrameEntry } from './frame.js'

const MAX_IDENTITIES = 2_000

/** The element behind a ref. */
export interface BrowserRef {
  role: string
  name: string
  backendNodeId: number
  frame: FrameEntry
}

/** Stored to find a ref's element again after the page has replaced it. */
interface RefIdentity {
  role: string
  name: string
  url: string
  isIframe: boolean
  /** Another element of its snapshot, or a later one for another entry, has the same role and name. */
  hasTwin: boolean
}

/** Frames of other sites number their nodes by themselves. */
export const nodeOf = ({ frame, backendNodeId }: Pick<BrowserRef, 'frame' | 'backendNodeId'>) =>
  frame.sessionId + backendNodeId

const keyOf = ({ frame, backendNodeId, role, name }: BrowserRef) =>
  JSON.stringify([frame.frameId, frame.sessionId, backendNodeId, role, name])

/** The refs of a tab's last snapshot. A ref is never reused for another element. */
export function createRefTable() {
  let current = new Map<string, BrowserRef>()
  const identities = new Map<string, RefIdentity>()
  /** Elements that the page has used for another entry. Their next refs are new ones. */
  const others = new Set<string>()
  let nextRef = 0

  return {
    others,
    get size() {
      return current.size
    },
    get: (ref: string) => current.get(ref),
    identityOf: (ref: string) => identities.get(ref),

    /** Names the elements of one snapshot. An element that has a ref keeps it. `issued` is for `replace`. */
    begin(generation: number, url: string) {
      const known = new Map([...current].map(([ref, element]) => [keyOf(element), ref]))
      const issued = new Map<string, BrowserRef>()
      const named = new Map<string, RefIdentity>()
      function issue(element: BrowserRef) {
        const { role, name, frame } = element
        const isOther = others.delete(nodeOf(element))
        const ref = known.get(keyOf(element)) ?? `bref_${generation}_${++nextRef}`
        issued.set(ref, element)
        for (const old of isOther ? identities.values() : []) old.hasTwin ||= old.role === role && old.name === name
        const twin = named.get(role + name)
        if (twin) twin.hasTwin = true
        // In a closer look at a part of the page it may stand alone.
        const hasTwin = Boolean(twin ?? identities.get(ref)?.hasTwin)
        const identity = { role, name, url, isIframe: frame.owners.length > 0, hasTwin }
        named.set(role + name, identity)
        identities.set(ref, identity)
        if (identities.size > MAX_IDENTITIES) identities.delete(identities.keys().next().value!)
        return ref
      }
      return { issue, issued }
    },

    replace(refs: Map<string, BrowserRef>) {
      current = refs
    },

    /** Returns whether any was dropped. */
    drop(isGone: (element: BrowserRef) => boolean) {
      const before = current.size
      for (const [ref, element] of current) if (isGone(element)) current.delete(ref)
      return current.size < before
    },
  }
}
