/*
 * Draws the model picker from the latest state and passes the user's choices to the agent
 * functions it is given. The shown tab, the search text and the open setting live in three
 * variables; handlers change them and call `draw`, which builds the menu's content anew. Elements
 * therefore don't outlive a draw, and whatever moves the focus must look its target up afterwards.
 * Searching is the exception: it only hides rows, so the field being typed in stays.
 */
import type { AppState } from '../../../shared/app-state.js'
import type { VendorId } from '../../../shared/sessions.js'
import { byId, el, label } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { vendorLabel } from '../../shared/vendor-label.js'
import { vendorPicture } from '../../shared/vendor-picture.js'
import type { AgentChoices } from './agent-choices.js'
import { optionRow } from './option-rows.js'
import { matchesSearch, type PickerRow, pickerOptionRows, pickerVendors, vendorMenuRows } from './picker-rows.js'
import { bindPopover, redraw } from './popover.js'

/** Shows each agent's accounts and models on a tab of its own, and the settings of the one in use. */
export function createModelPicker(
  getState: () => AppState | null,
  { activateAccount, chooseModel, applyOption }: AgentChoices,
) {
  const menu = byId('modelMenu')
  let pickerVendor: VendorId = 'claude'
  let pickerQuery = ''
  /** The setting whose values are listed. */
  let pickerOptMenu: string | null = null

  // Search text and open setting belong to the tab being left, so both are reset before the draw.
  function showVendor(vendor: VendorId) {
    pickerVendor = vendor
    pickerQuery = ''
    pickerOptMenu = null
    draw()
  }

  function drawTabs(vendors: VendorId[]): HTMLElement {
    const tabs = el('div', 'vendors')
    tabs.role = 'tablist'
    tabs.ariaOrientation = 'vertical'
    tabs.ariaLabel = '에이전트'
    for (const vendor of vendors) {
      const tab = el('button', 'vendor')
      const isShown = vendor === pickerVendor
      tab.role = 'tab'
      tab.ariaSelected = String(isShown)
      // Only the shown tab is in the tab order; the arrow keys reach the others.
      tab.tabIndex = isShown ? 0 : -1
      label(tab, vendorLabel(vendor))
      tab.append(vendorPicture(vendor))
      tab.addEventListener('click', () => showVendor(vendor))
      tabs.append(tab)
    }
    tabs.addEventListener('keydown', (event) => {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
      if (!step) return
      event.preventDefault()
      // Wraps at both ends. With three tabs, ArrowUp on the first gives -1 % 3 = -1, and `at(-1)`
      // is the last; ArrowDown on the last gives 3 % 3 = 0, the first.
      showVendor(vendors.at((vendors.indexOf(pickerVendor) + step) % vendors.length) as VendorId)
      // The tab that had the focus was replaced by the draw, so the new selected one takes it.
      menu.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()
    })
    return tabs
  }

  function drawRow(row: PickerRow): HTMLElement {
    if (row.kind === 'heading' || row.kind === 'hint') return el('p', row.kind, row.text)
    // Kept for the click handler, because `pickerVendor` can change later.
    const vendor = pickerVendor
    const button = el('button', `row ${row.kind}`)
    const words = el('span', 'words')
    button.append(words)
    if (row.kind === 'switch') {
      words.append(row.text)
    } else {
      words.append(el('span', 'name', row.name), ...(row.details ? [el('small', null, row.details)] : []))
      button.title = `${row.name}\n${row.details}`.trim()
      const mark = el('span', 'mark')
      if (row.isChosen) {
        button.ariaCurrent = 'true'
        mark.append(icon('check'))
      }
      // A model has its check mark in front, an account behind its words. The space is there even
      // when the row isn't chosen.
      if (row.kind === 'model') button.prepend(mark)
      else button.append(mark)
    }
    button.addEventListener('click', () => {
      menu.hidePopover()
      if (row.kind === 'account') activateAccount(vendor, row.id)
      else chooseModel(vendor, row.kind === 'model' ? row.value : null)
    })
    return button
  }

  function openValues(id: string) {
    pickerOptMenu = id
    draw()
    menu.querySelector<HTMLElement>('.values [aria-checked="true"], .values button')?.focus()
  }

  // Closes the list of values and, if the focus was inside it, gives the focus to the button that
  // opened it. The focus and the button's position are read before the draw, since the draw
  // replaces both elements. If the user has gone elsewhere in the meantime, the focus is left
  // alone.
  function closeValues() {
    const hadFocus = menu.querySelector('.values')?.contains(document.activeElement)
    const button = [...menu.querySelectorAll('.value')].findIndex((one) => one.ariaExpanded === 'true')
    pickerOptMenu = null
    draw()
    if (hadFocus) menu.querySelectorAll<HTMLElement>('.value')[button]?.focus()
  }

  function drawOptions(state: AppState): HTMLElement[] {
    const rows = pickerOptionRows(state, pickerVendor).map((option) =>
      optionRow(option, {
        isOpen: option.id === pickerOptMenu,
        toggle: () => (option.id === pickerOptMenu ? closeValues() : openValues(option.id)),
        async choose(value) {
          // The list stays open when the setting wasn't applied, so another value can be tried.
          if (await applyOption(option.id, value)) closeValues()
        },
      }),
    )
    const box = el('div', 'options')
    box.append(...rows)
    return rows.length ? [box] : []
  }

  /** The search field and the filtered list. */
  function drawList(state: AppState): HTMLElement[] {
    const rows = vendorMenuRows(state, pickerVendor).map((row) => ({ row, element: drawRow(row) }))
    // Hides rows instead of redrawing, so the search field keeps its focus and cursor. It also
    // runs once at the start, because a redraw may happen with a search text present.
    const filterPickerList = () => {
      for (const { row, element } of rows) element.hidden = !matchesSearch(row, pickerQuery)
    }
    filterPickerList()

    const search = el('input', 'search')
    search.type = 'search'
    search.placeholder = '모델 검색'
    search.ariaLabel = search.placeholder
    // Restores the text after a redraw, for example when a setting is opened during a search.
    search.value = pickerQuery
    // The search field gets the focus when the picker opens.
    search.autofocus = true
    search.addEventListener('input', () => {
      pickerQuery = search.value
      filterPickerList()
    })
    const list = el('div', 'list')
    list.append(...rows.map(({ element }) => element))
    return [search, list]
  }

  function draw() {
    const state = getState()
    if (!state) return
    const vendors = pickerVendors(state)
    // The shown agent can lose its tab when the state changes; the first tab takes its place.
    if (!vendors.includes(pickerVendor)) pickerVendor = vendors[0] as VendorId
    const head = el('div', 'head')
    const remark = pickerVendor === state.vendor ? '지금 쓰는 에이전트' : '모델을 고르면 이 에이전트로 바꿔요'
    head.append(el('b', null, vendorLabel(pickerVendor)), el('small', null, remark))
    const body = el('div', 'body')
    body.role = 'tabpanel'
    body.ariaLabel = vendorLabel(pickerVendor)
    body.append(head, ...drawList(state), ...drawOptions(state))
    redraw(menu, [drawTabs(vendors), body])
  }

  // The picker opens on the agent in use, with the search cleared. Before the first state 'claude'
  // stands in, and `draw` does nothing.
  bindPopover(menu, () => showVendor(getState()?.vendor ?? 'claude'))
  menu.addEventListener('click', ({ target }) => {
    // A click beside the buttons closes the open values. A button's own handler may already have
    // redrawn the menu when its click gets here, so targets no longer in the document are ignored.
    if (pickerOptMenu && target instanceof Element && target.isConnected && !target.closest('button')) closeValues()
  })
  menu.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !pickerOptMenu) return
    // This Esc closes the list of values; the next one closes the picker.
    event.preventDefault()
    closeValues()
  })
}
