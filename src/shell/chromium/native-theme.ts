import { EventEmitter } from 'node:events'
import type { Shell } from '../shell.js'

/** The system's colour scheme, unless the app asks for one of its own. */
export function createNativeTheme(apply: (dark: boolean) => void) {
  const events = new EventEmitter().setMaxListeners(0)
  let source: Shell['nativeTheme']['themeSource'] = 'system'
  let systemDark = false
  let dark = false

  function update() {
    const next = source === 'system' ? systemDark : source === 'dark'
    if (next === dark) return
    dark = next
    apply(dark)
    events.emit('updated')
  }

  return {
    nativeTheme: {
      get themeSource() {
        return source
      },
      set themeSource(next) {
        source = next
        update()
      },
      get shouldUseDarkColors() {
        return dark
      },
      on: events.on.bind(events),
      removeListener: events.removeListener.bind(events),
    } as Shell['nativeTheme'],
    setSystemDark(next: boolean) {
      systemDark = next
      update()
    },
  }
}
