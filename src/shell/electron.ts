import electron, { type BaseWindow, type WebContents } from 'electron'
import { replacePageDialogs } from './electron-dialogs.js'
import { endingOf } from './file-ending.js'
import { requireKeychain } from './keychain.js'
import { FILE_HANDLES, FULL_SCREEN_OFF } from './page-switches.js'
import type { MessageBoxOptions, Shell, ShellDialog } from './shell.js'

declare global {
  namespace Electron {
    interface WebContents {
      closeDialogs(): void
      on(event: 'prompt-canceled', listener: (event: Event, question: string) => void): this
    }
  }
}

/** Electron itself. This assignment makes the compiler check it against the interface. */
const platform: Shell = electron

/** The system's save dialog adds the ending to a name that is typed without one, but only when it has a filter. */
function filtersFor(name = '') {
  const ending = endingOf(name)
  return ending ? [{ name: `${ending.toUpperCase()} 파일`, extensions: [ending] }] : []
}

// Spell checking would underline product names. Electron looks for its dictionaries with the first session, before it can
// be switched off, and would download them from Google.
electron.app.on('session-created', (session) => {
  session.setSpellCheckerEnabled(false)
  session.setSpellCheckerDictionaryDownloadURL('http://127.0.0.1:9/')
  session.on('will-download', (_event, item) => item.setSaveDialogOptions({ filters: filtersFor(item.getFilename()) }))
})
electron.app.commandLine.appendSwitch('blink-settings', FULL_SCREEN_OFF)
electron.app.commandLine.appendSwitch('disable-blink-features', FILE_HANDLES)
let lastFocused: WebContents
electron.app.on('web-contents-created', (_event, contents) => {
  contents.on('focus', () => (lastFocused = contents))
  contents.closeDialogs = replacePageDialogs(contents, (options: MessageBoxOptions) => {
    const window = electron.BaseWindow.getFocusedWindow() ?? electron.BaseWindow.getAllWindows()[0]
    // What she writes elsewhere must not say yes, and a native box always has a default.
    const box = lastFocused === contents ? options : { ...options, defaultId: options.cancelId }
    return window ? electron.dialog.showMessageBox(window, box) : electron.dialog.showMessageBox(box)
  })
})

// On macOS, the dialog is a sheet without a title bar.
const dialog: ShellDialog = {
  showMessageBox: (window, options) => platform.dialog.showMessageBox(window, options),
  showErrorBox: (title, content) => platform.dialog.showErrorBox(title, content),
  showOpenDialog: (window, options) =>
    electron.dialog.showOpenDialog(window as BaseWindow, { message: options.title, ...options }),
  showSaveDialog: (window, options) =>
    electron.dialog.showSaveDialog(window as BaseWindow, { ...options, filters: filtersFor(options.defaultPath) }),
}

// Not a copy: Electron loads each of its modules when it is first read.
export const shell: Shell = Object.create(platform, {
  safeStorage: { value: requireKeychain(electron.safeStorage) },
  dialog: { value: dialog },
})
