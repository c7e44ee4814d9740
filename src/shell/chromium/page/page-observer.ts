import type { PageTarget } from './page-target.js'

const WORLD = 'wrenfield-observer'
const BINDING = 'wrenfieldObserver'

/** The fields whose values belong to a page's state. */
const FIELDS = `[...document.querySelectorAll('input:not([type=password], [type=file], [type=hidden]), textarea, select')]`

/** Restores the page state that the observer has reported. */
export const restoreStateScript = (state: string) => `{
  const { left, top, fields } = JSON.parse(${JSON.stringify(state)})
  const present = ${FIELDS}
  present.forEach((field, index) => {
    const [name, value, checked] = fields[index] ?? []
    if (name === field.name) Object.assign(field, /^(checkbox|radio)$/.test(field.type) ? { checked } : { value })
  })
  scrollTo({ left, top, behavior: 'instant' })
}`

const OBSERVE = `{
  const report = (name, value) => ${BINDING}(JSON.stringify([name, value]))
  // The initial empty document has no title to report.
  let title = location.href === 'about:blank' ? '' : undefined
  const reportTitle = () => {
    if (document.title !== title) report('title', (title = document.title))
  }
  const watchTitle = () => {
    reportTitle()
    if (document.head) {
      new MutationObserver(reportTitle).observe(document.head, { childList: true, characterData: true, subtree: true })
    }
  }
  if (window === top) {
    if (document.readyState === 'loading') addEventListener('DOMContentLoaded', watchTitle, { once: true })
    else watchTitle()
  }
  if (window === top && location.protocol !== 'file:') {
    const reportState = () => {
      const fields = ${FIELDS}.map(({ name, value, checked }) => [name, value, checked])
      report('state', JSON.stringify({ left: scrollX, top: scrollY, fields }))
    }
    for (const name of ['scrollend', 'change', 'visibilitychange']) document.addEventListener(name, reportState)
  }
  const reportLink = (event) => {
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    const link = wantsWindow && !event.defaultPrevented && event.composedPath().find((node) => node.localName === 'a' && node.href)
    if (!link) return
    event.preventDefault()
    report('link', String(link.href))
  }
  // The first document of a new window can share its global object with the initial empty one.
  const isFirst = !window.isObserved
  window.isObserved = true
  if (isFirst) {
    addEventListener('click', reportLink)
    addEventListener('auxclick', reportLink)
  }
  // What the page doesn't take, the browser would open.
  const openNothing = (event) => {
    const types = event.dataTransfer?.types ?? []
    const taker = types.includes('text/uri-list') ? ':read-write' : types.includes('Files') ? '[type=file]' : null
    if (taker && !event.composedPath()[0].matches?.(taker)) event.preventDefault()
  }
  addEventListener('dragover', openNothing)
  addEventListener('drop', openNothing)
}`

/**
 * Reports what the DevTools protocol doesn't: title changes by the page's script, scroll position and form values, and
 * links clicked with Ctrl, Shift or the middle button. The browser would open such links, and whatever is dropped, in
 * an invisible tab.
 */
export function observePage(page: PageTarget, handlers: Record<'title' | 'state' | 'link', (value: string) => void>) {
  page.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== BINDING) return
    const [what, value] = JSON.parse(payload) as [keyof typeof handlers, string]
    handlers[what](value)
  })
  page.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })
  page.send('Page.addScriptToEvaluateOnNewDocument', {
    source: OBSERVE,
    worldName: WORLD,
    // A window that a page has opened may have its first document already.
    runImmediately: true,
  })
}
