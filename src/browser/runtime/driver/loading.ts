import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { IDLE_SCRIPT } from '../../../tools/next-task.js'
import type { PageCommand } from './command.js'
import { keepRendering } from './input.js'

type Events = ProtocolMapping.Events
type Listen = <Name extends keyof Events>(
  name: Name,
  listener: (event: Events[Name][0], sessionId: string) => void,
) => void

/** These bring a page its contents. Pictures, fonts and open connections don't. */
const TYPES = ['Document', 'Script', 'XHR', 'Fetch']
/** The longest wait for them, and for a page that still computes: it may not have come to its requests yet. */
const LOAD_MS = 4_000
const POLL_MS = 20
/** Many pages draw what has arrived only after a pause. */
const DRAW_MS = 50
/** The wait for a page that hasn't become idle in that time. Some never do. */
const RESTLESS_MS = 100

const PARSED_AND_IDLE = `new Promise((parsed) => {
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', parsed)
  else parsed()
}).then(() => ${IDLE_SCRIPT})`

/** Tracks the requests that a page is waiting for. */
export function watchRequests(on: Listen) {
  /** By request: the session that has reported it. */
  const running = new Map<string, string>()
  const state = {
    running,
    /** The page is new, or has received an input or another address since the last look. */
    mayHaveStarted: true,
    /** A look has waited for these in vain. The next ones don't wait for them. */
    late: [] as string[],
    /** So it was with the last wait. Some pages always have a new request running. */
    isRestless: false,
    idleMs: LOAD_MS,
  }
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
    state.idleMs = LOAD_MS
    state.late = []
    // The end of the old document's requests may not be reported.
    for (const requestId of running.keys()) if (requestId !== loaderId) running.delete(requestId)
  })
  return state
}

async function untilIdle(command: PageCommand) {
  const { requests } = command.page
  const idle = keepRendering(command).then(() => command.read<undefined>(PARSED_AND_IDLE))
  const isRestless = await Promise.race([
    command.sleep(requests.idleMs).then(() => true),
    idle.catch(() => command.sleep(DRAW_MS)),
  ])
  if (isRestless) requests.idleMs = RESTLESS_MS
}

/** Waits for what the last action has made the page request. Returns whether some of it may still be missing. */
export async function untilLoaded(command: PageCommand) {
  const { requests, info, filtered } = command.page
  const { running } = requests
  let isLate = false
  await filtered
  if (requests.mayHaveStarted && !info().dialog) {
    const isWaiting = () => [...running.keys()].some((requestId) => !requests.late.includes(requestId))
    const deadline = performance.now() + LOAD_MS
    await untilIdle(command)
    while (isWaiting() && performance.now() < deadline) {
      await command.sleep(POLL_MS)
      if (isWaiting()) continue
      await command.sleep(DRAW_MS)
      await untilIdle(command)
    }
    isLate = performance.now() >= deadline
    requests.mayHaveStarted = isLate
    requests.isRestless = isLate && requests.late.length > 0
    requests.late = [...running.keys()]
  }
  return isLate || requests.late.some((requestId) => running.has(requestId))
}
