import type { ShellWebContents } from '../../shell/shell.js'

const CRASH_LOOP_MS = 10_000

/** Reloads a page of the app when its process has crashed, unless it crashes again at once. */
export function reloadAfterCrash(page: ShellWebContents) {
  let lastCrash = Number.NEGATIVE_INFINITY
  page.on('render-process-gone', () => {
    if (performance.now() - lastCrash > CRASH_LOOP_MS && !page.isDestroyed()) page.reload()
    lastCrash = performance.now()
  })
}
