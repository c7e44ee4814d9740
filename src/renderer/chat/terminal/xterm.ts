// A separate script that the chat page loads with the first terminal: most tasks never open one.
import '@xterm/xterm/css/xterm.css'
import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'

declare global {
  interface Window {
    xterm: { Terminal: typeof Terminal; FitAddon: typeof FitAddon; Unicode11Addon: typeof Unicode11Addon }
  }
}

window.xterm = { Terminal, FitAddon, Unicode11Addon }
