import type { PageSide } from '../shared/bridge/operations.js'
import type { APP_PAGE_OBJECTS, BRIDGE } from '../shared/bridge/tables.js'
import type { DesktopMarker } from '../shared/bridge/web-app.js'

type Objects = typeof APP_PAGE_OBJECTS

declare global {
  /** What a page sees of the main process. */
  interface Window {
    readonly appearance: PageSide<Objects['appearance']>
    readonly usagePopover: PageSide<Objects['usagePopover']>
    readonly agent: PageSide<Objects['agent']>
    readonly hub: PageSide<Objects['hub']>
    readonly voice: PageSide<Objects['voice']>
    readonly setup: PageSide<Objects['setup']>
    /** Only on the work browser's toolbar. */
    readonly browser: PageSide<(typeof BRIDGE)['browser']>
    /** Only on the shop's web page. */
    readonly wrenfieldDesktop: DesktopMarker
  }
}
