import type { PageTarget } from './page-target.js'

const WORLD = 'wrenfield-observer'
const LINE = 'wrenfieldObserver'

const OBSERVE = `{
  const tell = (name, value) => ${LINE}(JSON.stringify([name, value]))
  let title = ''
  const tellTitle = () => {
    if (document.title !== title) tell('title', (title = document.title))
  }
  if (window === top) document.addEventListener('DOMContentLoaded', () => {
    tellTitle()
    if (document.head) {
      new MutationObserver(tellTitle).observe(document.head, { childList: true, characterData: true, subtree: true })
    }
  })
  const tellLink = (event) => {
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    const link = wantsWindow && !event.defaultPrevented && event.composedPath().find((node) => node.localName === 'a' && node.href)
    if (!link) return
    event.preventDefault()
    tell('link', String(link.href))
  }
  addEventListener('click', tellLink)
  addEventListener('auxclick', tellLink)
}`

/**
 * Tells what the DevTools protocol can't: a title that the page's script changes, and a link that was clicked with Ctrl,
 * Shift or the middle button. The browser would load such a link in a tab that nobody sees.
 */
export function observePage(page: PageTarget, hear: { title(title: string): void; link(url: string): void }) {
  page.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== LINE) return
    const [what, value] = JSON.parse(payload) as [keyof typeof hear, string]
    hear[what](value)
  })
  page.tell('Runtime.addBinding', { name: LINE, executionContextName: WORLD })
  page.tell('Page.addScriptToEvaluateOnNewDocument', { source: OBSERVE, worldName: WORLD })
}
