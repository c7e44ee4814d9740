import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { FULL_SCREEN_OFF } from './page-switches.js'
import type { ShellWebContents, ShellWindow } from './shell.js'

const { app, calls, electron } = vi.hoisted(() => {
  const calls: unknown[][] = []
  const note =
    (name: string) =>
    async (...values: unknown[]) =>
      void calls.push([name, ...values])
  const listeners: ((event: object, contents: object) => void)[] = []
  const app = {
    commandLine: { appendSwitch: (...given: string[]) => calls.push(['switch', ...given]) },
    on: (_name: string, listener: (event: object, contents: object) => void) => listeners.push(listener),
    create: (contents: object) => listeners.forEach((listener) => void listener({}, contents)),
  }
  const electron = {
    app,
    BaseWindow: { getFocusedWindow: () => null, getAllWindows: () => [] },
    dialog: {
      showMessageBox: (box: object) => {
        calls.push(['box', box])
        return new Promise(() => {})
      },
      showOpenDialog: note('open'),
      showSaveDialog: note('save'),
    },
    shell: { openPath: note('path'), showItemInFolder: note('item') },
    safeStorage: {},
  }
  return { app, calls, electron }
})
vi.mock('electron', () => ({ default: electron }))
vi.mock('./store-package-path.js', () => ({ storePackagePath: (path: string) => `real ${path}` }))

test('what Electron leaves to the app is done for every file dialog, path and page', async () => {
  const { shell } = await import('./electron.js')
  expect(calls.splice(0)).toEqual([['switch', 'blink-settings', FULL_SCREEN_OFF]])

  const window = {} as ShellWindow
  const title = '프로젝트 폴더 고르기'
  await shell.dialog.showOpenDialog(window, { title })
  await shell.dialog.showSaveDialog(window, { title })
  await shell.shell.openPath('data')
  shell.shell.showItemInFolder('file')
  expect(calls.splice(0)).toEqual([
    ['open', window, { title, message: title }],
    ['save', window, { title, message: title }],
    ['path', 'real data'],
    ['item', 'real file'],
  ])

  const page = new EventEmitter().on('-run-dialog', () => {})
  app.create(page)
  page.emit('-run-dialog', { frame: null, dialogType: 'alert', messageText: '저장했어요' }, () => {})
  const [[, box]] = calls as [[string, { signal: AbortSignal }]]
  ;(page as unknown as ShellWebContents).closeDialogs()
  expect(box.signal.aborted).toBe(true)
})
