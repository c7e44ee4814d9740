import type { ShellWebContents } from '../shell/shell.js'

const MODIFIER = /^(Alt|Control|Meta|Shift)$/
/** One sign other than a space, which also scrolls; or the name of a key that deletes, or that an input method handles. */
const WRITES = /^(\S|Process|Backspace|Delete)$/u
/** With Ctrl or ⌘. A Korean keyboard may name the key by its own letter. */
const EDITS = /^([vxㅍㅌ]|Backspace|Delete)$/i
/** How long a click or a key counts as the reason of what the page does next, and the person as being at work there. */
export const REACTION_MS = 5_000
/** Those in whose document a person has typed. */
export const typedPages = new WeakSet<ShellWebContents>()

type OnUse = (isWriting: boolean) => void

/**
 * Detects whether a person uses a page: has typed or clicked in its document since that arrived. `isActing` tells the
 * agent's input from hers. `onUse` is called for every click and key, with true for those with which she changes a text,
 * or opens a menu from which she may; `onGoOn` also for another document.
 */
export function watchPerson(page: ShellWebContents, isActing: () => boolean, onUse: OnUse, onGoOn = () => {}) {
  let actedAt = Number.NEGATIVE_INFINITY
  function note(isWriting = false) {
    actedAt = performance.now()
    onGoOn()
    if (isWriting) typedPages.add(page)
    onUse(isWriting)
  }
  page.on('did-navigate', () => {
    actedAt = Number.NEGATIVE_INFINITY
    typedPages.delete(page)
    onGoOn()
  })
  // The platform may report the agent's input as well.
  page.on('before-mouse-event', (_event, { type }) => type === 'mouseDown' && !isActing() && note())
  page.on('before-input-event', (_event, { type, key, control, meta }) => {
    if (type !== 'keyDown' || MODIFIER.test(key) || isActing()) return
    note((control || meta ? EDITS : WRITES).test(key))
  })
  page.on('context-menu', (_event, { isEditable }) => note(isEditable))
  return {
    isInUse: () => actedAt > Number.NEGATIVE_INFINITY,
    hasTyped: () => typedPages.has(page),
    hasJustActed: () => performance.now() - actedAt < REACTION_MS,
  }
}
