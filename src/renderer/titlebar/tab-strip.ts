import { type BrowserPanelState, type BrowserTabInfo, PRODUCT_TAB } from '../../shared/browser.js'
import { selectByArrows } from '../shared/arrow-keys.js'
import { el, label } from '../shared/elements.js'
import { icon } from '../shared/icons.js'
import { arrange, createKeyedDrawing } from '../shared/keyed-drawing.js'

const WRENFIELD_TAB = { tabId: PRODUCT_TAB, title: '렌필드', url: '' }

interface TabActions {
  select(tabId: string): void
  close(tabId: string): void
}

/** Draws the fixed Wrenfield tab and the work browser's tabs, and handles their keyboard navigation. */
export function createTabStrip(strip: HTMLElement, actions: TabActions) {
  const list = strip.querySelector('[role=tablist]')!
  const tabs = () => [...strip.querySelectorAll<HTMLElement>('[role=tab]')]
  const drawing = createKeyedDrawing()

  function makeTab(tabId: string) {
    const group = el('div', 'tab')
    group.role = 'none'
    const button = el('button')
    button.role = 'tab'
    button.id = `tab-${tabId}`
    button.dataset.tabId = tabId
    button.append('')
    button.addEventListener('click', () => actions.select(tabId))
    group.append(button)

    if (tabId === WRENFIELD_TAB.tabId) {
      const mark = el('img')
      mark.src = '../icons/brand.png'
      mark.alt = ''
      button.prepend(mark)
    } else {
      const close = el('button', 'close')
      close.append(icon('close'))
      close.addEventListener('click', () => actions.close(tabId))
      group.append(close)
    }
    return group
  }

  /** Updates in place: a page may change its title between the press and the release of a click on its tab. */
  function drawTab(tab: Pick<BrowserTabInfo, 'tabId' | 'title' | 'url' | 'sleeping'>, selected: boolean) {
    const group = drawing.keep(tab.tabId, null, () => makeTab(tab.tabId))
    group.classList.toggle('selected', selected)
    group.classList.toggle('sleeping', tab.sleeping === true)
    const [button, close] = [...group.children] as [HTMLElement, HTMLElement?]
    button.lastChild!.nodeValue = `${tab.sleeping ? '☾ ' : ''}${tab.title || '불러오는 중'}`
    button.ariaSelected = String(selected)
    button.tabIndex = selected ? 0 : -1
    button.title = [tab.sleeping && '잠든 탭이에요. 누르면 다시 열어요.', tab.title, tab.url].filter(Boolean).join('\n')
    button.ariaLabel = tab.sleeping ? `${tab.title || '업무 탭'} (잠든 탭)` : null
    if (close) label(close, `${tab.title || '업무 탭'} 닫기`)
    return group
  }

  selectByArrows(strip, tabs)
  // The strip has no scroll bar, and an ordinary mouse wheel only turns up and down.
  strip.addEventListener('wheel', ({ deltaX, deltaY }) => deltaX === 0 && strip.scrollBy(deltaY, 0), { passive: true })

  const selectedTab = () => strip.querySelector('.selected')
  const showSelected = () => selectedTab()?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  // The agent's button grows while it works: the tab under the pointer must not move away.
  new ResizeObserver(() => strip.matches(':hover') || showSelected()).observe(strip)

  return {
    draw({ tabs: workTabs, activeTabId }: Pick<BrowserPanelState, 'tabs' | 'activeTabId'>) {
      const previous = selectedTab()
      arrange(strip, [list, ...[WRENFIELD_TAB, ...workTabs].map((tab) => drawTab(tab, tab.tabId === activeTabId))])
      drawing.finish()
      list.setAttribute(
        'aria-owns',
        tabs()
          .map(({ id }) => id)
          .join(' '),
      )
      if (selectedTab() !== previous) showSelected()
    },
  }
}
