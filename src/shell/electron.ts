import electron from 'electron'
import type { Shell } from './shell.js'

/** Electron itself. That it fits the interface is checked by the compiler, right here. */
export const shell: Shell = electron
