import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ALREADY_OPEN, openPlatform } from './open-platform.js'

const app = vi.hoisted(() => ({ setPath: vi.fn(), requestSingleInstanceLock: vi.fn() }))
vi.mock('../shell/electron.js', () => ({ shell: { app } }))

test('under Electron only one copy of the app runs on a data folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'open-platform-'))
  const versions = Object.getOwnPropertyDescriptor(process, 'versions')!
  Object.defineProperty(process, 'versions', { ...versions, value: { ...process.versions, electron: '45.0.0' } })
  onTestFinished(() => {
    Object.defineProperty(process, 'versions', versions)
    rmSync(folder, { recursive: true })
  })
  const open = () => openPlatform({ open: false, userDataDir: folder }, { appFolder: '/' })
  app.requestSingleInstanceLock.mockReturnValueOnce(true).mockReturnValueOnce(false)
  expect(await open()).toMatchObject({ windowUrl: null })
  await expect(open()).rejects.toMatchObject({ code: ALREADY_OPEN })
  // The lock is that of the folder which was set before.
  expect(app.setPath.mock.invocationCallOrder[0]).toBeLessThan(
    app.requestSingleInstanceLock.mock.invocationCallOrder[0]!,
  )
})
