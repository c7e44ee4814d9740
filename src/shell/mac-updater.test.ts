/*
 * Runs the Mac updater of electron-updater with the app's update controller, a local feed and a
 * fake native updater. Each test downloads a version, answers the question about installing it,
 * and then checks which archives the native side was told to install. Unpacking takes longer than
 * the answer does, so the tests cover the time in which a version is still being prepared after
 * the user has decided.
 */
import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startUpdateFeed } from '../../test/support/update-feed.js'
import { createAutoUpdateController } from '../updates/auto-update.js'
import { createNodeUpdater } from './chromium/node-updater.js'
import { forgetEarlierUpdates } from './open-updater.js'

const require = createRequire(import.meta.url)

/** Fetches and unpacks what it is pointed to, says so, and installs what it has unpacked last. */
class NativeUpdater extends EventEmitter {
  private unpacked = Buffer.alloc(0)
  private feed = { url: '', headers: {} }
  readonly installed: Buffer[] = []
  isDiskFull = false
  /**
   * The latest unpacking, which a test awaits before it changes the feed or the disk; already
   * resolved when none has started.
   */
  done = Promise.resolve()
  setFeedURL(feed: { url: string; headers: Record<string, string> }) {
    this.feed = feed
  }
  checkForUpdates() {
    this.done = this.unpack()
  }
  private async unpack() {
    const answer = await fetch(this.feed.url, { headers: this.feed.headers })
    const { url } = (await answer.json()) as { url: string }
    const archive = Buffer.from(await (await fetch(url)).arrayBuffer())
    // Longer than the user needs to answer.
    await new Promise((resolve) => setTimeout(resolve, 300))
    // Read only after the delay, so a test must leave the flag alone until `done` has settled.
    if (this.isDiskFull) return void this.emit('error', new Error('The volume is out of space'))
    this.unpacked = archive
    this.emit('update-downloaded')
  }
  quitAndInstall() {
    this.installed.push(this.unpacked)
  }
}

/** The real updater of the Mac app, between a feed and a stand-in for Electron's own updater. */
async function open() {
  const feed = await startUpdateFeed()
  const folder = mkdtempSync(join(tmpdir(), 'mac-updater-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const configuration = join(folder, 'app-update.yml')
  writeFileSync(configuration, 'updaterCacheDirName: updates\n')

  const native = new NativeUpdater()
  const electron = require.resolve('electron')
  // Must happen before MacUpdater is loaded: its own `require('electron')` then finds this entry
  // in the cache and gets the fake updater.
  require.cache[electron] = { exports: { autoUpdater: native } } as NodeJS.Module
  onTestFinished(() => void delete require.cache[electron])
  const { MacUpdater } = require('electron-updater/out/MacUpdater.js')
  const app = {
    ...{ version: '1.0.0', name: 'Shop', isPackaged: true, appUpdateConfigPath: configuration },
    ...{
      userDataPath: folder,
      baseCachePath: folder,
      whenReady: async () => {},
      relaunch() {},
      quit() {},
      onQuit() {},
    },
  }
  const { httpExecutor } = createNodeUpdater({ getVersion: () => '1.0.0', getPath: () => folder }, () => {})
  const autoUpdater = Object.assign(new MacUpdater(null, app), {
    ...{ httpExecutor, logger: null, _testOnlyOptions: { platform: 'darwin' } },
  })
  forgetEarlierUpdates(autoUpdater)

  const confirmInstall = vi.fn(async () => false)
  const updates = createAutoUpdateController({ autoUpdater, feedUrl: feed.url, onStatus() {}, confirmInstall })
  /** Downloads what the feed offers, and answers the question whether to install it. */
  async function install(answer: boolean) {
    // Clears the count of earlier questions, so that the poll below waits for exactly one new
    // question.
    confirmInstall.mockClear()
    confirmInstall.mockResolvedValueOnce(answer)
    await updates.check()
    // Not awaited: the function returns as soon as the question has been asked, while unpacking
    // may still be under way.
    void updates.install()
    await expect.poll(() => confirmInstall.mock.calls.length).toBe(1)
  }
  return { feed, native, install }
}

test('a newer version is installed in place of one that was put off', async () => {
  const { feed, native, install } = await open()
  await install(false)
  // Lets the version that was put off finish unpacking before a newer one is published.
  await native.done
  const newer = feed.publish('9.0.1')
  await install(true)
  await expect.poll(() => native.installed.length).toBe(1)
  // Comparing the bytes shows that the newer archive was installed; the count alone would also fit
  // the old one.
  expect(native.installed.map((archive) => archive.equals(newer))).toEqual([true])
})

test('after a failed installation the next download asks again before it restarts', async () => {
  const { native, install } = await open()
  native.isDiskFull = true
  await install(true)
  await native.done
  native.isDiskFull = false
  await install(false)
  await native.done
  // The earlier consent ended with the failed attempt. The second download was declined, so
  // nothing may be installed until the third answer.
  expect(native.installed).toHaveLength(0)
  await install(true)
  await expect.poll(() => native.installed.length).toBe(1)
})
