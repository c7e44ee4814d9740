// A separate script that the chat page loads with the first terminal: most tasks never open one.
import '@xterm/xterm/css/xterm.css'
import { FitAddon } from '@xterm/addon-fit'
import { Terminal } from '@xterm/xterm'

declare global {
  interface Window {
    xterm: { Terminal: typeof Terminal; FitAddon: typeof FitAddon }
  }
}

window.xterm = { Terminal, FitAddon }
