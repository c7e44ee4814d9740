import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { childProcesses } from '../../base/child-processes.js'
import { messageOf } from '../../shared/message-of.js'
import type { Shell } from '../shell.js'

export const hasDesktop = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** Prints addresses and files, and opens them with the system's own programs where there is a desktop. */
export function createSystemOpener(log: (text: string) => void): Shell['shell'] {
  async function open(target: string): Promise<string> {
    log(`열기: ${target}`)
    if (!hasDesktop()) return ''
    const child = childProcesses.startForUser(process.platform === 'darwin' ? 'open' : 'xdg-open', [target])
    try {
      await once(child, 'spawn')
      return ''
    } catch (error) {
      return messageOf(error)
    }
  }

  return {
    async openExternal(url) {
      // The address comes from pages; no other scheme may reach a program of the system.
      const { protocol, href } = new URL(url)
      if (protocol === 'http:' || protocol === 'https:') await open(href)
    },
    async openPath(path) {
      return existsSync(path) ? open(path) : `No such file or directory: ${path}`
    },
  }
}
