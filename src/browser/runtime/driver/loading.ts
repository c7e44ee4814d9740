import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { IDLE_SCRIPT } from '../../../tools/next-task.js'
import type { PageCommand } from './command.js'

type Events = ProtocolMapping.Events
type Listen = <Name extends keyof Events>(
  name: Name,
  listener: (event: Events[Name][0], sessionId: string) => void,
) => void

/** These bring a page its contents. Pictures, fonts and open connections don't. */
const TYPES = ['Document', 'Script', 'XHR', 'Fetch']
/** The longest wait for them. */
const LOAD_MS = 4_000
const POLL_MS = 20
/** Many pages draw what has arrived only after a pause. */
const DRAW_MS = 50
/** A page that is never idle is read anyway. */
const IDLE_MS = 100

/** Tracks the requests that a page is waiting for. */
export function watchRequests(on: Listen) {
  /** By request: the session that has reported it. */
  const running = new Map<string, string>()
  on('Network.requestWillBeSent', ({ requestId, type = '' }, sessionId) => {
    if (TYPES.includes(type)) running.set(requestId, sessionId)
  })
  on('Network.loadingFinished', ({ requestId }) => void running.delete(requestId))
  on('Network.loadingFailed', ({ requestId }) => void running.delete(requestId))
  on('Target.detachedFromTarget', ({ sessionId }) => {
    for (const [requestId, sender] of running) if (sender === sessionId) running.delete(requestId)
  })
  on('Page.frameNavigated', ({ frame: { parentId, loaderId } }, sessionId) => {
    if (sessionId || parentId) return
    // The end of the old document's requests may not be reported.
    for (const requestId of running.keys()) if (requestId !== loaderId) running.delete(requestId)
  })
  return {
    running,
    /** The page has received an input, or another document, since the last look. */
    mayHaveStarted: false,
    /** The last look has waited for these in vain. */
    late: [] as string[],
  }
}

async function untilIdle(command: PageCommand) {
  const limit = command.sleep(IDLE_MS)
  await Promise.race([limit, command.read(IDLE_SCRIPT).catch(() => limit)])
}

/** Waits for what the last action has made the page request. Returns whether some of it is still missing. */
export async function untilLoaded(command: PageCommand) {
  const { requests, info, filtered } = command.page
  const { running } = requests
  await filtered
  if (requests.mayHaveStarted && !info().dialog) {
    const deadline = performance.now() + LOAD_MS
    await untilIdle(command)
    while (running.size > 0 && performance.now() < deadline) {
      await command.sleep(POLL_MS)
      if (running.size > 0) continue
      await command.sleep(DRAW_MS)
      await untilIdle(command)
    }
    requests.mayHaveStarted = false
    requests.late = [...running.keys()]
  }
  return requests.late.some((requestId) => running.has(requestId))
}
