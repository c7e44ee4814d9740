/** Resolves once the tasks that an input has queued have run. Unlike a timer, it isn't throttled in a hidden page. */
export const NEXT_TASK_SCRIPT = `new Promise((resolve) => {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => resolve()
  port2.postMessage(null)
})`
