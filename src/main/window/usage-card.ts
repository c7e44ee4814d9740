/*
 * Shows the usage card in a round trip with its page: a request stores the anchor, loads the page
 * if needed and sends it the item, then the size that the page reports places and reveals the
 * card. The anchor also tells whether a card is wanted, so hiding clears it and a late size report
 * does nothing.
 */
import type { Services } from '../../runtime/services.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { Rectangle } from '../../shell/shell.js'
import { placeUsageCard } from './geometry.js'
import type { Panels } from './panels.js'
import type { WindowFrame } from './window-frame.js'

function readAnchor(value: unknown): Rectangle | null {
  const { x, y, width, height } = (value ?? {}) as Rectangle
  // Number.isFinite converts nothing, so the string '12' or a missing field gives null.
  return [x, y, width, height].every(Number.isFinite) ? { x, y, width, height } : null
}

/** Shows what a usage gauge of the task rail means, on a small card beside it. */
export function connectUsageCard(
  { bridge, pageFile }: Pick<Services, 'bridge' | 'pageFile'>,
  frame: WindowFrame,
  panels: Panels,
) {
  const { window, rail, usageCard } = frame
  const page = frame.pages.usageCard
  let anchor: Rectangle | null = null
  let loaded: Promise<void> | null = null

  const hide = () => {
    anchor = null
    if (!page.isDestroyed()) usageCard.setVisible(false)
  }

  bridge.on('agent.showUsagePopover', async (_event, payload) => {
    const { anchor: place, item } = (payload ?? {}) as { anchor?: unknown; item?: never }
    const next = readAnchor(place)
    if (!next || !item) return
    anchor = next
    // Requests share one load. A failure clears it, so that the next request tries again.
    loaded ??= page.loadFile(pageFile('usage-popover')).catch((error) => {
      loaded = null
      console.warn('[window] 사용량 카드를 열지 못했어요:', error.message)
    })
    await loaded
    // A newer request or a hide during the load has replaced the anchor, which drops the stale
    // item.
    if (anchor === next) bridge.send(page, 'usagePopover.onShow', item)
  })
  // Only the drawn card knows its size.
  bridge.on('usagePopover.resize', (_event, size) => {
    if (!anchor || window.isDestroyed() || page.isDestroyed()) return
    const { width, height } = fieldsOf(size)
    usageCard.setBounds(placeUsageCard({ width, height }, anchor, rail.getBounds(), window.getContentBounds()))
    // Adding a view again moves it above its siblings.
    window.contentView.addChildView(usageCard)
    usageCard.setVisible(true)
  })
  bridge.on('agent.hideUsagePopover', hide)
  window.on('blur', hide)
  window.on('resize', hide)
  panels.onRailClosed(hide)
}
