/** Resolves once the tasks that an input has queued have run. Unlike a timer, it isn't throttled in a hidden page. */
export const NEXT_TASK_SCRIPT = `new Promise((resolve) => {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => resolve()
  port2.postMessage(null)
})`

/**
 * Many searchable lists filter only after a pause in typing. An Enter before that chooses another item than the one that
 * was typed.
 */
export const LIST_FILTER_MS = 400
