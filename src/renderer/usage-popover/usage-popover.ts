import { type RailUsageItem, remainLabel, tone } from '../../shared/account-usage.js'
import { byId, el } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { vendorMark } from '../shared/vendor-marks.js'

/** The transparent margin around the card, for its shadow. */
const MARGIN = 20

const card = byId('card')

function drawRow({ label, percent, resetsAt }: RailUsageItem['rows'][number]) {
  const track = el('span', 'track')
  const fill = el('span', `fill ${tone(percent)}`)
  fill.style.width = `${percent}%`
  track.append(fill)
  const used = el('span', 'used', `${Math.round(percent)}% `)
  used.append(el('small', null, '사용'))
  return [el('span', 'limit', label), track, used, el('span', 'left', remainLabel(resetsAt))]
}

function render(item: RailUsageItem) {
  // A hidden page receives no theme events.
  document.documentElement.dataset.theme = window.appearance.get().controlsResolved
  const account = el('p', 'account')
  account.append(vendorMark(item.vendor), item.label)
  const rows = el('div', 'rows')
  rows.append(...item.rows.flatMap(drawRow))
  byId('content').replaceChildren(account, item.rows.length ? rows : el('p', 'muted', item.status))

  const { width, height } = card.getBoundingClientRect()
  window.usagePopover.resize({ width: Math.ceil(width + MARGIN), height: Math.ceil(height + MARGIN) })
}

placeIcons()
window.usagePopover.onShow(render)
