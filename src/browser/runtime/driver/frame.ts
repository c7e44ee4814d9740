/** The tab's own DevTools session. Cross-site iframes have sessions of their own. */
export const MAIN_SESSION = ''

/** The frame in which code runs. */
export interface FrameTarget {
  /** Absent for the main frame, unless that was asked for by its id. */
  frameId?: string
  sessionId: string
  contextId?: number
  /** Sees the frame's document, but none of its scripts' globals. */
  isolated?: true
}

export const MAIN_FRAME: FrameTarget = { sessionId: MAIN_SESSION }

/** An iframe element, in the frame that contains it. */
export interface FrameOwner {
  backendNodeId: number
  sessionId: string
  frameId: string
}

export interface FrameEntry {
  frameId: string
  sessionId: string
  /** Another one after each load. */
  documentId: string
  url: string
  /** From the frame's own iframe element outward; empty for the main frame. */
  owners: FrameOwner[]
}
