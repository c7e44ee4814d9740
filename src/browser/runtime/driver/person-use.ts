import type { ShellWebContents } from '../../../shell/shell.js'

const MODIFIER = /^(Alt|Control|Meta|Shift)$/
/** One sign other than a space, which also scrolls; or the name of a key that an input method handles. */
const WRITES = /^(\S|Process)$/u
/** How long a click or a key counts as the reason of what the page does next. */
const REACTION_MS = 5_000

/**
 * Detects whether a person uses a page: has typed or clicked in its document since that arrived. `onKey` is called for
 * each key that she presses.
 */
export function watchPerson(page: ShellWebContents, isAgentActing: () => boolean, onKey: () => void) {
  let actedAt = Number.NEGATIVE_INFINITY
  let hasTyped = false
  function note() {
    actedAt = performance.now()
  }
  page.on('did-navigate', () => {
    actedAt = Number.NEGATIVE_INFINITY
    hasTyped = false
  })
  // The platform may report the agent's input as well.
  page.on('before-mouse-event', (_event, { type }) => type === 'mouseDown' && !isAgentActing() && note())
  page.on('before-input-event', (_event, { type, key, control, meta }) => {
    if (type !== 'keyDown' || MODIFIER.test(key) || isAgentActing()) return
    note()
    hasTyped ||= WRITES.test(key) && !control && !meta
    onKey()
  })
  return {
    isInUse: () => actedAt > Number.NEGATIVE_INFINITY,
    hasTyped: () => hasTyped,
    hasJustActed: () => performance.now() - actedAt < REACTION_MS,
  }
}
