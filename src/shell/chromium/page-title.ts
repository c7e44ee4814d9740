import type { PageTarget } from './page-target.js'

const WORLD = 'wrenfield-title'
const LINE = 'wrenfieldTitle'

// The protocol has no event for a title that a page changes later, as apps of one document do all the time.
const FOLLOW = `if (window === top) {
  let last = ''
  const tell = () => {
    if (document.title !== last) ${LINE}(last = document.title)
  }
  document.addEventListener('DOMContentLoaded', () => {
    tell()
    if (document.head) new MutationObserver(tell).observe(document.head, { childList: true, characterData: true, subtree: true })
  })
}`

/** Tells the title of the page's document now and whenever it changes. */
export function followTitle(page: PageTarget, changed: (title: string) => void) {
  page.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === LINE) changed(payload)
  })
  page.tell('Runtime.addBinding', { name: LINE, executionContextName: WORLD })
  page.tell('Page.addScriptToEvaluateOnNewDocument', { source: FOLLOW, worldName: WORLD })
}
