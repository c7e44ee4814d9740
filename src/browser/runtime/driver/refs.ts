import type { FrameEntry } from './frame.js'

const MAX_REFS = 2_000

/** The element behind a ref. */
export interface BrowserRef {
  role: string
  name: string
  backendNodeId: number
  frame: FrameEntry
  /** The address of the page around it. */
  url: string
  /** Another element of a snapshot had the same role and name. */
  hasTwin?: boolean
  /** A later snapshot didn't have it: if it has been replaced since, nobody knows by what. */
  isOld?: boolean
}

/** Frames of other sites number their nodes by themselves. */
export const nodeOf = ({ frame, backendNodeId }: Pick<BrowserRef, 'frame' | 'backendNodeId'>) =>
  frame.sessionId + backendNodeId

const keyOf = ({ frame, backendNodeId, role, name }: BrowserRef) =>
  JSON.stringify([frame.frameId, frame.sessionId, backendNodeId, role, name])

/** The refs of a document, of all its snapshots. A ref is never reused for another element. */
export function createRefTable() {
  const refs = new Map<string, BrowserRef>()
  let nextRef = 0

  return {
    get: (ref: string) => refs.get(ref),

    /** Names the elements of one snapshot. An element that has a ref keeps it. */
    begin(generation: number) {
      const known = new Map([...refs].map(([ref, element]) => [keyOf(element), ref]))
      const named = new Map<string, BrowserRef>()
      for (const element of refs.values()) element.isOld = true
      return (element: BrowserRef) => {
        const ref = known.get(keyOf(element)) ?? `bref_${generation}_${++nextRef}`
        const name = element.role + element.name
        const twin = named.get(name)
        if (twin) twin.hasTwin = true
        // In a closer look at a part of the page it may stand alone.
        const issued = { ...element, hasTwin: Boolean(twin ?? refs.get(ref)?.hasTwin) }
        named.set(name, issued)
        refs.delete(ref)
        refs.set(ref, issued)
        if (refs.size > MAX_REFS) refs.delete(refs.keys().next().value!)
        return ref
      }
    },

    drop(isGone: (element: BrowserRef) => boolean) {
      for (const [ref, element] of refs) if (isGone(element)) refs.delete(ref)
    },
  }
}
