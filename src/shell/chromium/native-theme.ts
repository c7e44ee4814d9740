import { EventEmitter } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { messageOf } from '../../shared/message-of.js'
import type { Shell } from '../shell.js'

/**
 * The system's colour scheme, unless the app sets its own. Only a connected client reports the system's; until then the
 * one of the last run applies, which is stored at `path`. So the window opens in the right colours.
 */
export function createNativeTheme(path: string, apply: (dark: boolean) => void, log: (text: string) => void) {
  const events = new EventEmitter().setMaxListeners(0)
  let source: Shell['nativeTheme']['themeSource'] = 'system'
  let systemDark = readKept()
  let dark = systemDark
  apply(dark)

  function readKept() {
    try {
      return readFileSync(path, 'utf8') === 'dark'
    } catch {
      return false // Not stored yet.
    }
  }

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
    } as Shell['nativeTheme'],
    setSystemDark(next: boolean) {
      if (next === systemDark) return
      systemDark = next
      update()
      try {
        writeFileSync(path, next ? 'dark' : 'light')
      } catch (error) {
        log(`[shell] ${path}: ${messageOf(error)}`)
      }
    },
  }
}
