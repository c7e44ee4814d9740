import { type BrowserPanelState, type BrowserTabInfo, PRODUCT_TAB } from '../../shared/browser.js'
import { el, label } from '../shared/elements.js'
import { icon } from '../shared/icons.js'

const WRENFIELD_TAB = { tabId: PRODUCT_TAB, title: '렌필드', url: '' }

interface TabActions {
  select(tabId: string): void
  close(tabId: string): void
}

/** Draws the fixed Wrenfield tab and the work browser's tabs, and moves between them by keyboard. */
export function createTabStrip(strip: HTMLElement, actions: TabActions) {
  const list = strip.querySelector('[role=tablist]')!
  const tabs = () => [...strip.querySelectorAll<HTMLElement>('[role=tab]')]

  function drawTab(tab: Pick<BrowserTabInfo, 'tabId' | 'title' | 'url' | 'sleeping'>, selected: boolean) {
    const group = el('div', 'tab')
    group.role = 'none'
    group.classList.toggle('selected', selected)
    group.classList.toggle('sleeping', tab.sleeping === true)

    const button = el('button', null, `${tab.sleeping ? '☾ ' : ''}${tab.title || '불러오는 중'}`)
    button.role = 'tab'
    button.id = `tab-${tab.tabId}`
    button.dataset.tabId = tab.tabId
    button.ariaSelected = String(selected)
    button.tabIndex = selected ? 0 : -1
    button.title = `${tab.sleeping ? '잠든 탭이에요. 누르면 다시 열어요.\n' : ''}${tab.url || tab.title}`
    if (tab.sleeping) button.ariaLabel = `${tab.title || '업무 탭'} (잠든 탭)`
    button.addEventListener('click', () => actions.select(tab.tabId))
    group.append(button)

    if (tab.tabId === WRENFIELD_TAB.tabId) {
      const mark = el('img')
      mark.src = '../icons/brand.png'
      mark.alt = ''
      button.prepend(mark)
    } else {
      const close = el('button', 'close')
      close.append(icon('close'))
      label(close, `${tab.title || '업무 탭'} 닫기`)
      close.addEventListener('click', () => actions.close(tab.tabId))
      group.append(close)
    }
    return group
  }

  strip.addEventListener('keydown', (event) => {
    const all = tabs()
    const at = all.indexOf(event.target as HTMLElement)
    if (at < 0) return
    const next = { ArrowLeft: at - 1, ArrowRight: (at + 1) % all.length, Home: 0, End: -1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    const target = all.at(next)
    target?.focus()
    target?.click()
  })

  return {
    draw({ tabs: workTabs, activeTabId }: Pick<BrowserPanelState, 'tabs' | 'activeTabId'>) {
      const focused = document.hasFocus() ? tabs().find((tab) => tab === document.activeElement)?.dataset.tabId : null
      const scroll = strip.scrollLeft
      strip.replaceChildren(list, ...[WRENFIELD_TAB, ...workTabs].map((tab) => drawTab(tab, tab.tabId === activeTabId)))
      list.setAttribute(
        'aria-owns',
        tabs()
          .map(({ id }) => id)
          .join(' '),
      )
      if (focused) {
        tabs()
          .find((tab) => tab.dataset.tabId === focused)
          ?.focus({ preventScroll: true })
      }
      strip.scrollLeft = scroll
      strip.querySelector('.selected')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    },
  }
}
