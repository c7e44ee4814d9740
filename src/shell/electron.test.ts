/*
 * Loads the shell module against a mocked Electron and fires the app events it has subscribed to.
 * The mocks write their calls into the shared `calls` list, which is emptied between steps with
 * `splice(0)`, so each expectation sees only what its own step caused. The order matters: the
 * switches are recorded at import, the rest as sessions, pages and dialogs follow.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { FILE_HANDLES, FULL_SCREEN_OFF } from './page-switches.js'
import type { MessageBoxOptions, ShellWebContents, ShellWindow } from './shell.js'

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses must be hoisted as well.
 */
const { app, calls, note } = vi.hoisted(() => {
  const calls: unknown[][] = []
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void calls.push([name, ...values])
  const listeners: Record<string, (...values: unknown[]) => void> = {}
  const app = {
    listeners,
    commandLine: { appendSwitch: note('switch') },
    on: (name: string, listener: () => void) => Object.assign(listeners, { [name]: listener }),
  }
  return { app, calls, note }
})
vi.mock('electron', () => ({
  default: {
    app,
    BaseWindow: { getFocusedWindow: () => null, getAllWindows: () => [] },
    dialog: {
      showMessageBox(box: object) {
        calls.push(['box', box])
        // Never settles, so the boxes stay open until `closeDialogs` aborts them.
        return new Promise(() => {})
      },
      showOpenDialog: note('open'),
      showSaveDialog: note('save'),
    },
    safeStorage: {},
  },
}))

test('what Electron leaves to the app is done for every session, page and file dialog', async () => {
  // Imported here because loading the module already sets switches and registers listeners.
  const { shell } = await import('./electron.js')
  const session = new EventEmitter()
  app.listeners['session-created']?.({
    on: session.on.bind(session),
    setSpellCheckerEnabled: note('spelling'),
    setSpellCheckerDictionaryDownloadURL: note('dictionaries'),
  })
  expect(calls.splice(0)).toEqual([
    ['switch', 'blink-settings', FULL_SCREEN_OFF],
    ['switch', 'disable-blink-features', FILE_HANDLES],
    ['spelling', false],
    ['dictionaries', expect.stringMatching(/^http:\/\/127\.0\.0\.1:/)],
  ])

  const [page, chat] = [0, 1].map(() => {
    // Without an earlier listener the replacement would log a warning.
    const made = new EventEmitter().on('-run-dialog', () => {})
    app.listeners['web-contents-created']?.({}, made)
    return made
  }) as [EventEmitter, EventEmitter]
  // The same page asks after each event. Its own focus gives button 0 as the default, and a blur
  // changes nothing because only focus is tracked. Once the chat has the focus, the default
  // becomes the cancel button, index 1.
  for (const [where, event] of [
    [page, 'focus'],
    // The user looks into another program.
    [page, 'blur'],
    [chat, 'focus'],
  ] as const) {
    where.emit(event)
    page.emit('-run-dialog', { frame: null, dialogType: 'confirm', messageText: '취소할까요?' }, () => {})
  }
  const boxes = calls.splice(0).map(([, box]) => box as MessageBoxOptions)
  // Keys that are meant for another page say no.
  expect(boxes.map(({ buttons, defaultId }) => buttons?.[defaultId!])).toEqual(['확인', '확인', '취소'])
  ;(page as unknown as ShellWebContents).closeDialogs()
  // The third box was shown with a copy of the options, but the copy carries the same signal.
  expect(boxes.map(({ signal }) => signal?.aborted)).toEqual([true, true, true])

  const window = {} as ShellWindow
  const title = '프로젝트 폴더 고르기'
  await shell.dialog.showOpenDialog(window, { title })
  expect(calls.splice(0)).toEqual([['open', window, { title, message: title }]])

  const filters = [{ name: 'XLSX 파일', extensions: ['xlsx'] }]
  const defaultPath = '/home/김서연/매출 7.15.xlsx'
  await shell.dialog.showSaveDialog(window, { defaultPath })
  // The download's filter is derived from its file name, just as the save dialog derives it from
  // the default path.
  session.emit('will-download', {}, { getFilename: () => '주문.xlsx', setSaveDialogOptions: note('download') })
  expect(calls).toEqual([
    ['save', window, { defaultPath, filters }],
    ['download', { filters }],
  ])
})
