import { messageOf } from '../shared/message-of.js'
import type { ThemeState } from '../shared/theme.js'
import { isWrenfieldHost } from '../shared/web-rules.js'

const KEY = 'theme'

/**
 * Applies the user's theme to the web app. The web app reads its theme from local storage and listens for storage events,
 * so its own code needs no change for this.
 */
export function createWebTheme(warn: (text: string) => void) {
  let current: string | null = null

  function apply() {
    if (!current) return
    try {
      const old = localStorage.getItem(KEY)
      const root = document.documentElement as HTMLElement | null
      if (old === current && (!root || root.classList.contains(current))) return
      if (old !== current) localStorage.setItem(KEY, current)
      dispatchEvent(
        new StorageEvent('storage', {
          key: KEY,
          oldValue: old,
          newValue: current,
          storageArea: localStorage,
          url: location.href,
        }),
      )
    } catch (error) {
      warn(`웹 테마 적용 실패: ${messageOf(error)}`)
    }
  }

  return {
    applyWebTheme({ wrenfieldResolved }: ThemeState) {
      if (!isWrenfieldHost(location.hostname) || !['light', 'dark'].includes(wrenfieldResolved)) return
      current = wrenfieldResolved
      apply()
    },
    /**
     * A web app that drew the old theme before it listened still has that in its root class. Then the event is sent
     * again.
     */
    watchRoot() {
      if (!current || !document.documentElement) return
      new MutationObserver(apply).observe(document.documentElement, { attributes: true, attributeFilter: ['class'] })
      apply()
    },
  }
}
