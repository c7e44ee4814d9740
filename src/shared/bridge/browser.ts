import type { BrowserActionAnswer, BrowserPanelAction, BrowserPanelState } from '../browser.js'
import { event, request } from './operations.js'

/** The work browser's toolbar. */
export const browser = {
  getState: request<[], BrowserPanelState | null>({ from: ['toolbar'], refusal: null }),
  act: request<[action: BrowserPanelAction], BrowserActionAnswer>({
    from: ['toolbar'],
    refusal: { ok: false, code: 'invalid_sender' },
  }),
  onState: event<BrowserPanelState>(),
  onFocusAddress: event<undefined>(),
}
