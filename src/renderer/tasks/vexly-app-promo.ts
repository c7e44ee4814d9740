import { VEXLY_STORE_PAGES } from '../../shared/product-constants.js'

export const DISMISS_KEY = 'ade.vexlyAppPromo.dismissed'
export const STORE_LINKS = Object.freeze({ ...VEXLY_STORE_PAGES })

type PromoStorage = Pick<Storage, 'getItem' | 'setItem'>

function isDismissed(storage: PromoStorage) {
  try {
    return storage.getItem(DISMISS_KEY) === '1'
  } catch {
    return false
  }
}

function dismiss(storage: PromoStorage) {
  try {
    storage.setItem(DISMISS_KEY, '1')
  } catch {
    // The banner returns at the next start.
  }
}

/** Invites the user to install the Vexly app, until the banner is closed once. */
export function mount(
  banner: HTMLElement,
  { storage, openExternal }: { storage: PromoStorage; openExternal(url: string): void },
) {
  banner.hidden = isDismissed(storage)
  banner.querySelector('[data-close]')?.addEventListener('click', () => {
    dismiss(storage)
    banner.hidden = true
  })
  for (const [store, url] of Object.entries(STORE_LINKS)) {
    banner.querySelector(`[data-store="${store}"]`)?.addEventListener('click', () => openExternal(url))
  }
}
