import type { ShellWebContents } from '../../shell/shell.js'

const CRASH_LOOP_MS = 10_000

/** Brings a page of the app back when its process has crashed. One that crashes again at once stays away. */
export function reloadAfterCrash(page: ShellWebContents) {
  let lastCrash = Number.NEGATIVE_INFINITY
  page.on('render-process-gone', () => {
    if (performance.now() - lastCrash > CRASH_LOOP_MS && !page.isDestroyed()) page.reload()
    lastCrash = performance.now()
  })
}
