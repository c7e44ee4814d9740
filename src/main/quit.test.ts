import { expect, test, vi } from 'vitest'
import { createFakeShell, type FakeWindow } from '../../test/support/fake-shell.js'
import type { TaskRuntime } from '../runtime/task-interfaces.js'
import type { ShellWebContents, ShellWindow } from '../shell/shell.js'
import { connectQuit } from './quit.js'

/** An app with a half-filled form. */
function open({
  platform = 'darwin',
  isSignalled = false,
  phase,
}: {
  platform?: NodeJS.Platform
  isSignalled?: boolean
  phase?: 'ready' | 'installing'
}) {
  const desktop = createFakeShell({ userDataDir: '' })
  const window = new desktop.shell.BaseWindow() as unknown as FakeWindow
  const mainFrame = { executeJavaScript: async () => true }
  const page = { isDestroyed: () => false, mainFrame } as unknown as ShellWebContents
  const runtime = { pagesInUse: () => [page], save: async () => {} } as unknown as TaskRuntime
  const state = { closing: false }
  connectQuit(
    desktop.shell,
    {
      frame: { window: window as unknown as ShellWindow, closePages() {} },
      tasks: { runtimes: new Set([runtime]), ...state, beginClosing: () => void (state.closing = true), dispose() {} },
      panels: { dispose() {} },
      updates: { lastStatus: () => ({ available: true, phase }) },
    },
    { endAll: async () => {} },
    { isSignalled: () => isSignalled, platform },
  )
  return { ...desktop, window, state }
}

test.each([
  ['the Dock of a Mac', 'quit', {}, 1],
  ['a signal on a Mac', 'quit', { isSignalled: true }, 0],
  ['the end of a Linux session', 'quit', { platform: 'linux' }, 0],
  ['the close button, with an update ready', 'close', { phase: 'ready' }, 1],
  // For an update, the windows close first.
  ['an update', 'close', { phase: 'installing' }, 0],
] as const)('%s asks about unsaved work as often as it should', async (_by, way, given, expected) => {
  const { app, window, questions, state } = open(given)
  window.minimized = true
  if (way === 'quit') app.quit()
  else window.close()
  await vi.waitUntil(() => window.destroyed || questions.length > 0)
  expect(questions).toHaveLength(expected)
  // The question belongs to the window, and would be hidden with it.
  expect(window.minimized).toBe(expected === 0)
  // Whoever stays must be able to go on.
  expect(state.closing).toBe(expected === 0)
})

test('the updater ends the app after its last window; only when it fails to, the app ends itself', async () => {
  vi.useFakeTimers()
  const { app, window } = open({ phase: 'installing' })
  window.close()
  await vi.advanceTimersByTimeAsync(9_000)
  expect([window.destroyed, app.quits]).toEqual([true, 0])
  await vi.advanceTimersByTimeAsync(1_000)
  expect(app.quits).toBe(1)
  vi.useRealTimers()
})
