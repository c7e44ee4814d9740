import type { PageTarget } from './page-target.js'

const WORLD = 'wrenfield-observer'
const LINE = 'wrenfieldObserver'

/** The fields whose values belong to a page's state. */
const FIELDS = `[...document.querySelectorAll('input:not([type=password], [type=file], [type=hidden]), textarea, select')]`

/** Puts back what the observer has reported as a page's state. */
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
  const tell = (name, value) => ${LINE}(JSON.stringify([name, value]))
  let title
  const tellTitle = () => {
    if (document.title !== title) tell('title', (title = document.title))
  }
  if (window === top) document.addEventListener('DOMContentLoaded', () => {
    tellTitle()
    if (document.head) {
      new MutationObserver(tellTitle).observe(document.head, { childList: true, characterData: true, subtree: true })
    }
  })
  if (window === top && location.protocol !== 'file:') {
    const tellState = () => {
      const fields = ${FIELDS}.map(({ name, value, checked }) => [name, value, checked])
      tell('state', JSON.stringify({ left: scrollX, top: scrollY, fields }))
    }
    for (const name of ['scrollend', 'change', 'visibilitychange']) document.addEventListener(name, tellState)
  }
  const tellLink = (event) => {
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    const link = wantsWindow && !event.defaultPrevented && event.composedPath().find((node) => node.localName === 'a' && node.href)
    if (!link) return
    event.preventDefault()
    tell('link', String(link.href))
  }
  addEventListener('click', tellLink)
  addEventListener('auxclick', tellLink)
  const ignoreDroppedLink = (event) => {
    const [target] = event.composedPath()
    if (event.dataTransfer?.types.includes('text/uri-list') && !target.matches?.(':read-write')) event.preventDefault()
  }
  addEventListener('dragover', ignoreDroppedLink)
  addEventListener('drop', ignoreDroppedLink)
}`

/**
 * Tells what the DevTools protocol can't: a title that the page's script changes, its scroll position and form values, and a link that was clicked with Ctrl,
 * Shift or the middle button. The browser would load such a link in a tab that nobody sees, and a dropped one too.
 */
export function observePage(page: PageTarget, hear: Record<'title' | 'state' | 'link', (value: string) => void>) {
  page.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== LINE) return
    const [what, value] = JSON.parse(payload) as [keyof typeof hear, string]
    hear[what](value)
  })
  page.tell('Runtime.addBinding', { name: LINE, executionContextName: WORLD })
  page.tell('Page.addScriptToEvaluateOnNewDocument', { source: OBSERVE, worldName: WORLD })
}
