import type { ShellWebContents } from '../../../shell/shell.js'

const MODIFIER = /^(Alt|Control|Meta|Shift)$/
/** How long a click or a key counts as the reason of what the page does next. */
const REACTION_MS = 5_000

/**
 * Detects whether a person uses a page: has typed or clicked in its document since that arrived. `onAct` is called
 * each time she does.
 */
export function watchPerson(page: ShellWebContents, isAgentActing: () => boolean, onAct: () => void) {
  let actedAt = Number.NEGATIVE_INFINITY
  function note() {
    // The platform may report the agent's input as well.
    if (isAgentActing()) return
    actedAt = performance.now()
    onAct()
  }
  page.on('did-navigate', () => {
    actedAt = Number.NEGATIVE_INFINITY
  })
  page.on('before-mouse-event', (_event, { type }) => type === 'mouseDown' && note())
  page.on('before-input-event', (_event, { type, key }) => type === 'keyDown' && !MODIFIER.test(key) && note())
  return {
    isInUse: () => actedAt > Number.NEGATIVE_INFINITY,
    hasJustActed: () => performance.now() - actedAt < REACTION_MS,
  }
}
