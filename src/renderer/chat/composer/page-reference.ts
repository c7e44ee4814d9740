import type { BrowserContext } from '../../../shared/browser.js'
import { browserReference, siteOf } from '../../../shared/transcript/browser-reference.js'
import type { BrowserReference } from '../../../shared/transcript.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'

/** Names the work browser's page that the next message refers to; a click shows it. */
export function createPageReference(
  chip: HTMLElement,
  { changed, notice }: { changed(context: BrowserContext | null): void; notice(text: string, warn: boolean): void },
  agent: Pick<typeof window.agent, 'browserContext' | 'onBrowserContext' | 'selectBrowser'>,
) {
  let context: BrowserContext | null = null
  let eventReceived = false

  function renderBrowserContext(next: BrowserContext | null) {
    context = next
    const reference = browserReference(context)
    chip.hidden = !reference
    if (reference) {
      const { title } = reference
      const site = siteOf(reference)
      chip.title = `이 페이지 보기: ${title} · ${site}`
      const words = el('span', 'reference-words')
      words.append(el('span', 'chip-name', `참조 중: ${title}`), el('small', null, site))
      chip.replaceChildren(icon('eye'), words)
    }
    changed(context)
  }

  /** Shows the tab that a message refers to. A stored reference finds its tab as long as that is open. */
  async function selectBrowserReference(reference: BrowserContext | BrowserReference) {
    const answer = await answerOf(agent.selectBrowser(reference as BrowserContext))
    if (!answer.ok) notice(answer.error || '참조한 페이지를 열지 못했어요.', true)
  }

  chip.addEventListener('click', () => context && selectBrowserReference(context))
  agent.onBrowserContext((next) => {
    eventReceived = true
    renderBrowserContext(next)
  })
  agent.browserContext().then(
    (current) => {
      // The answer to the initial request may be older than an event that has arrived since.
      if (!eventReceived && current?.tabId) renderBrowserContext(current)
    },
    () => {},
  )

  return { selectBrowserReference }
}
