import type { SessionOption } from '../../../shared/app-state.js'
import { optionLabel, optionValueLabel } from '../../../shared/option-words.js'
import type { Result } from '../../../shared/result.js'
import type { VendorId } from '../../../shared/sessions.js'
import { byId, el, label } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { vendorLabel } from '../../shared/vendor-label.js'
import { vendorPicture } from '../../shared/vendor-picture.js'
import type { MenuTools } from './menu-tools.js'
import { matchesSearch, type PickerRow, pickerOptionRows, pickerVendors, vendorMenuRows } from './picker-rows.js'
import { bindPopover, redraw } from './popover.js'

/** The one place to choose agent, account, model and the agent's other settings. */
export function createModelPicker(
  { getState, notice, save, ask }: MenuTools,
  agent: Pick<typeof window.agent, 'setVendor' | 'setModel' | 'setOption' | 'accountActivate'>,
) {
  const menu = byId('modelMenu')
  let pickerVendor: VendorId = 'claude'
  let pickerQuery = ''
  /** The setting whose values are listed. */
  let pickerOptMenu: string | null = null

  /** Tells of a refusal; true when there was none. */
  function accepted(answer: Result, words: (error?: string) => string | undefined): boolean {
    if (!answer.ok) notice(words(answer.error) ?? '', true)
    return answer.ok
  }

  async function switchVendor(vendor: VendorId) {
    accepted(await ask(agent.setVendor(vendor)), (error) => error || '에이전트를 바꾸지 못했어요.')
  }

  async function activateAccount(vendor: VendorId, id: string) {
    if (getState()?.turn.running && getState()?.vendor !== vendor) {
      notice('현재 작업이 끝난 뒤 다른 에이전트로 전환해 주세요.', true)
      return
    }
    await save()
    const answer = await ask(agent.accountActivate(vendor, id))
    if (!accepted(answer, (error) => error || '계정을 바꾸지 못했어요.')) return
    if (getState()?.vendor !== vendor) await switchVendor(vendor)
  }

  /** Without a model only the agent changes. */
  async function chooseModel(vendor: VendorId, model: string | null) {
    await save()
    // Stored for that agent first, so that its new session starts with it.
    if (model) {
      accepted(
        await ask(agent.setModel(vendor, model)),
        (error) => `모델을 바꾸지 못했어요: ${error || '응답이 없어요'}`,
      )
    }
    const state = getState()
    if (state?.vendor === vendor && (vendor !== 'quorlix' || state.quorlix?.consented)) return
    notice(`${vendorLabel(vendor)}로 전환하는 중…`)
    await save()
    await switchVendor(vendor)
  }

  async function applyOption(option: SessionOption, value: string) {
    const vendor = getState()?.vendor
    if (!vendor) return
    const answer = await ask(agent.setOption(vendor, option.id, value))
    if (!accepted(answer, (error) => `설정을 바꾸지 못했어요: ${error || '응답이 없어요'}`)) return
    // The new value stands here before the next state brings it.
    const changed = getState()?.sessionOptions?.[vendor]?.find(({ id }) => id === option.id)
    if (changed) changed.current = value
    closeValues()
  }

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
      tab.dataset.key = `vendor:${vendor}`
      tab.ariaSelected = String(isShown)
      tab.tabIndex = isShown ? 0 : -1
      label(tab, vendorLabel(vendor))
      tab.append(vendorPicture(vendor))
      tab.addEventListener('click', () => showVendor(vendor))
      tab.addEventListener('keydown', (event) => {
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
        if (!step) return
        event.preventDefault()
        const next = vendors.at((vendors.indexOf(vendor) + step) % vendors.length) as VendorId
        showVendor(next)
        menu.querySelector<HTMLElement>(`[data-key="vendor:${next}"]`)?.focus()
      })
      tabs.append(tab)
    }
    return tabs
  }

  function drawRow(row: PickerRow): HTMLElement {
    if (row.kind === 'heading' || row.kind === 'hint') return el('p', row.kind, row.text)
    const vendor = pickerVendor
    const button = el('button', `row ${row.kind}`)
    const words = el('span', 'words')
    button.append(words)
    if (row.kind === 'switch') {
      words.append(row.text)
    } else {
      words.append(el('span', 'name', row.name), ...(row.details ? [el('small', null, row.details)] : []))
      button.title = row.details
      if (row.isChosen) button.ariaCurrent = 'true'
      const mark = el('span', 'mark')
      if (row.isChosen) mark.append(icon('check'))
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

  function drawOption(option: SessionOption): HTMLElement {
    const { id, current, options } = option
    const isOpen = pickerOptMenu === id
    const line = el('div', 'option')
    const name = el('span', 'name', optionLabel(option))
    const chosen = options.find(({ value }) => value === current)
    const button = el('button', 'value', chosen ? optionValueLabel(option, chosen) : current || '기본')
    button.dataset.key = `option:${id}`
    button.ariaLabel = `${optionLabel(option)}: ${button.textContent}`
    button.ariaHasPopup = 'menu'
    button.ariaExpanded = String(isOpen)
    button.append(icon('chevron-down'))
    button.addEventListener('click', () => {
      pickerOptMenu = isOpen ? null : id
      draw()
      menu.querySelector<HTMLElement>('.values [aria-checked="true"], .values button')?.focus()
    })
    line.append(name, button)
    if (isOpen) line.append(drawValues(option))
    return line
  }

  function drawValues(option: SessionOption): HTMLElement {
    const list = el('div', 'values')
    list.role = 'menu'
    list.ariaLabel = optionLabel(option)
    for (const choice of option.options) {
      const item = el('button', 'row')
      const isChosen = choice.value === option.current
      item.role = 'menuitemradio'
      item.ariaChecked = String(isChosen)
      item.title = choice.description ?? ''
      const mark = el('span', 'mark')
      if (isChosen) mark.append(icon('check'))
      item.append(mark, optionValueLabel(option, choice))
      item.addEventListener('click', () => applyOption(option, choice.value))
      list.append(item)
    }
    return list
  }

  function closeValues() {
    const hadFocus = menu.querySelector('.values')?.contains(document.activeElement)
    const key = `option:${pickerOptMenu}`
    pickerOptMenu = null
    draw()
    if (hadFocus) menu.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`)?.focus()
  }

  function draw() {
    const state = getState()
    if (!state) return
    const vendors = pickerVendors(state)
    if (!vendors.includes(pickerVendor)) pickerVendor = vendors[0] as VendorId
    const isUsed = pickerVendor === state.vendor

    const head = el('div', 'head')
    const remark = isUsed ? '지금 쓰는 에이전트' : '모델을 고르면 이 에이전트로 바꿔요'
    head.append(el('b', null, vendorLabel(pickerVendor)), el('small', null, remark))

    const rows = vendorMenuRows(state, pickerVendor).map((row) => ({ row, element: drawRow(row) }))
    const nothing = el('p', 'hint', '찾는 모델이 없어요')
    const filterPickerList = () => {
      for (const { row, element } of rows) element.hidden = !matchesSearch(row, pickerQuery)
      const models = rows.filter(({ row }) => row.kind === 'model')
      nothing.hidden = models.length === 0 || models.some(({ element }) => !element.hidden)
    }
    filterPickerList()

    const search = el('input', 'search')
    search.type = 'search'
    search.dataset.key = 'search'
    search.placeholder = '모델 검색'
    search.ariaLabel = search.placeholder
    search.value = pickerQuery
    search.autofocus = true
    search.addEventListener('input', () => {
      pickerQuery = search.value
      filterPickerList()
    })

    const list = el('div', 'list')
    list.append(...rows.map(({ element }) => element), nothing)
    const settings = el('div', 'options')
    settings.append(...pickerOptionRows(state, pickerVendor).map(drawOption))
    const body = el('div', 'body')
    body.role = 'tabpanel'
    body.ariaLabel = vendorLabel(pickerVendor)
    body.append(head, search, list, ...(settings.childElementCount ? [settings] : []))
    redraw(menu, [drawTabs(vendors), body])
  }

  bindPopover(menu, () => {
    pickerVendor = getState()?.vendor ?? 'claude'
    pickerQuery = ''
    pickerOptMenu = null
    draw()
  })
  menu.addEventListener('click', ({ target }) => {
    if (pickerOptMenu && target instanceof Element && target.isConnected && !target.closest('button')) closeValues()
  })
  menu.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !pickerOptMenu) return
    // This Esc is for the list of values; the next one closes the picker.
    event.preventDefault()
    closeValues()
  })
}
