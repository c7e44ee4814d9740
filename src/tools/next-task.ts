/** Resolves once the tasks that an input has queued have run. Unlike a timer, it isn't throttled in a hidden page. */
export const NEXT_TASK_SCRIPT = `new Promise((resolve) => {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => resolve()
  port2.postMessage(null)
})`

/**
 * Some pages hide an open dialog from screen readers, and so from the agent. One that is fading out or can't be seen stays
 * hidden: the page's styles may show it by that attribute.
 */
const UNHIDE_DIALOGS = `
  for (const dialog of document.querySelectorAll('[role=dialog][aria-hidden=true]')) {
    const { left, top, width, height } = dialog.getBoundingClientRect()
    const isInFront = dialog.contains(document.elementFromPoint(left + width / 2, top + height / 2))
    const isSeen = dialog.checkVisibility({ opacityProperty: true }) && dialog.getAnimations({ subtree: true }).length === 0
    if (isInFront && isSeen) dialog.removeAttribute('aria-hidden')
  }
`

/**
 * Resolves once the page has no other task left: many start a request only some tasks after an input. An idle callback
 * would wait for the next frame as well, which a hidden page seldom draws. A page may have a scheduler of its own.
 */
export const IDLE_SCRIPT = `(window.scheduler?.postTask ? window.scheduler : {
  postTask: (task) => new Promise((rested) => { setTimeout(() => rested(task()), 100) }),
}).postTask(() => {${UNHIDE_DIALOGS}}, { priority: 'background' })`

/** Resolves once the page has had its turn after an input: it may put back a text of its own. Some pages never rest. */
export const TURN_SCRIPT = `Promise.race([${IDLE_SCRIPT}, new Promise((late) => { setTimeout(late, 500) })])`

/** Ends a list of elements that was read too early. */
export const STILL_LOADING = '\n(아직 불러오는 중인 요청이 있어요)'
