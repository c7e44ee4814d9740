import electron from 'electron'
import { requireKeychain } from './keychain.js'
import type { Shell } from './shell.js'

/** Electron itself. This assignment makes the compiler check it against the interface. */
const platform: Shell = electron

// Not a copy: Electron loads each of its modules when it is first read.
export const shell: Shell = Object.create(platform, { safeStorage: { value: requireKeychain(electron.safeStorage) } })
