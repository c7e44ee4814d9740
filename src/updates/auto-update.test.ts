/*
 * Follows the update controller from a check to the restart and compares its status, its reports
 * and its Korean sentences. The first tests run a real updater against a local feed, with a
 * temporary folder and an installer that merely records what it gets. Where the order of events
 * matters, a bare event emitter takes the updater's place and the test emits the events itself.
 * The Store variant gets its answers from promises that the test settles, and the last tests call
 * the helpers for versions and sentences directly.
 */
import { createHash, randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startUpdateFeed } from '../../test/support/update-feed.js'
import type { UpdateStatus } from '../shared/app-state.js'
import { openUpdater } from '../shell/open-updater.js'
import type { Updater } from '../shell/updater.js'
import { createAutoUpdateController } from './auto-update.js'
import { fetchStoreVersion } from './store-updates.js'
import { describe, releaseNotesText } from './update-text.js'

/**
 * These sentences are compared in full, so a new wording has to be entered here, too.
 */
const OFFLINE = '업데이트 서버에 연결하지 못했어요. 네트워크를 확인한 뒤 다시 시도해 주세요.'
const FAILED = '업데이트에 실패했어요. 잠시 뒤 다시 시도해 주세요.'
const DAMAGED = '내려받은 파일이 손상됐어요. 다시 시도해 주세요.'

async function withRealUpdater(version = '0.1.0') {
  const feed = await startUpdateFeed()
  const folder = mkdtempSync(join(tmpdir(), 'updates-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // Holds the bytes and not the path, as they are read at the moment of the installation and the
  // folder is deleted after the test.
  const installed: Buffer[] = []
  const app = { isPackaged: false, getVersion: () => version, getPath: () => folder }
  const reports: UpdateStatus[] = []
  // The answer is "not now" unless a test changes it, so a finished download stays `ready`.
  const confirmInstall = vi.fn(async () => false)
  const updates = createAutoUpdateController({
    autoUpdater: await openUpdater(app, (archive) => installed.push(readFileSync(archive))),
    feedUrl: feed.url,
    onStatus: (status) => reports.push(status),
    confirmInstall,
    // Comes back as `busy: true` in the question that `confirmInstall` gets.
    isBusy: () => true,
  })
  return { feed, updates, reports, confirmInstall, installed }
}

test('an update is found, downloaded on request, put off, kept while the feed is away, and installed', async () => {
  const { feed, updates, reports, confirmInstall, installed } = await withRealUpdater()
  const found = { available: true, version: '9.0.0', notes: 'Faster start' }
  expect(await updates.check()).toEqual({ ...found, phase: 'available' })
  // A check alone must not download anything.
  expect(feed.downloads()).toBe(0)

  await updates.install()
  await expect.poll(() => updates.status.phase).toBe('ready')
  expect(reports).toContainEqual({ ...found, phase: 'downloading', percent: 100 })
  expect(confirmInstall.mock.calls).toEqual([[{ version: '9.0.0', busy: true }]])
  // Another check must not throw away the finished download or fall back to `available`.
  expect(await updates.check()).toEqual({ ...found, phase: 'ready', percent: 100 })
  await feed.close()
  // With the feed closed, the check adds an error, but the update can still be installed from the
  // file that is already there.
  expect(await updates.check()).toMatchObject({ ...found, phase: 'ready', error: expect.any(String) })
  expect(installed).toEqual([])

  confirmInstall.mockResolvedValue(true)
  // Two calls at once must share one question and one installation. With the question that was
  // declined before, that makes two calls of `confirmInstall`.
  await Promise.all([updates.install(), updates.install()])
  expect(updates.status).toEqual({ ...found, phase: 'installing', percent: 100 })
  expect(confirmInstall).toHaveBeenCalledTimes(2)
  // One `true` shows both that the installer ran once and that it got the very bytes of the feed.
  expect(installed.map((data) => data.equals(feed.archive))).toEqual([true])
  expect(feed.downloads()).toBe(1)
})

test('an archive with a wrong digest is never offered, and the next try downloads again', async () => {
  const { feed, updates, confirmInstall } = await withRealUpdater()
  // Of the same length as the real archive, so that its size can't give it away and the digest has
  // to.
  feed.served.archive = randomBytes(feed.archive.length)
  await updates.check()
  expect(await updates.install()).toMatchObject({ available: true, phase: 'available', error: DAMAGED })
  expect(confirmInstall).not.toHaveBeenCalled()
  feed.served.archive = feed.archive
  // The damaged file must not be used again, and the error of the last try has to go once a
  // download succeeds.
  expect((await updates.install()).error).toBeUndefined()
  expect(confirmInstall).toHaveBeenCalledOnce()
})

test('a feed that is current, missing, rubbish or away offers nothing; only a silent check hides why', async () => {
  // The installed version equals the one in the feed, so there is nothing newer to offer.
  const { feed, updates } = await withRealUpdater('9.0.0')
  expect(await updates.check()).toEqual({ available: false })
  feed.served.feed = null
  expect(await updates.check()).toEqual({ available: false, error: '아직 배포된 새 버전 정보가 없어요.' })
  feed.served.feed = '<html>: [ {'
  expect(await updates.check()).toEqual({ available: false, error: FAILED })
  // The feed is still unreadable here; a silent check gives the same status without the error.
  expect(await updates.check({ silent: true })).toEqual({ available: false })
  const away = await withRealUpdater()
  await away.feed.close()
  expect(await away.updates.check()).toEqual({ available: false, error: OFFLINE })
  // Without an update, `install` rejects instead of returning a status with an error.
  await expect(updates.install()).rejects.toThrow('설치할 업데이트가 없습니다.')
})

test('an app that was started from its sources says that it checks no updates', async () => {
  const autoUpdater = Object.assign(new EventEmitter(), { checkForUpdates: async () => null }) as unknown as Updater
  const updates = createAutoUpdateController({ autoUpdater, onStatus() {} })
  expect(await updates.check({ silent: true })).toEqual({ available: false })
  expect(await updates.check()).toEqual({ available: false, error: '설치한 앱에서만 확인할 수 있어요.' })
})

test('a question that fails is asked again, and a signature refused meanwhile stops the restart', async () => {
  const events = new EventEmitter()
  const quitAndInstall = vi.fn()
  // Fails for the first question alone; the second one gets the implementation that is set further
  // down.
  const confirmInstall = vi.fn().mockRejectedValueOnce(new Error('the window has gone'))
  const autoUpdater = Object.assign(events, { quitAndInstall }) as unknown as Updater
  const updates = createAutoUpdateController({ autoUpdater, onStatus() {}, confirmInstall })
  events.emit('update-available', { version: '2.0.0' })
  events.emit('update-downloaded')
  // The phase has to stay `ready`, or the user couldn't be asked again without another download.
  expect(await updates.install()).toMatchObject({ phase: 'ready', error: FAILED })

  // `emit` returns true if someone listens, so this question is answered with yes, but the
  // signature has been refused by then. The restart must depend on the state after the answer, not
  // on the answer alone.
  confirmInstall.mockImplementation(async () => events.emit('error', new Error('Code signature did not pass')))
  expect(await updates.install()).toMatchObject({ phase: 'available', error: '새 버전의 서명을 확인하지 못했어요.' })
  expect(quitAndInstall).not.toHaveBeenCalled()
})

test('the Store variant reports only its latest check, with every field, and opens the Store only on request', async () => {
  // One entry for each check that waits, so the test decides when and in which order they are
  // answered.
  const answers: { resolve(version: string): void; reject(error: Error): void }[] = []
  const reports: UpdateStatus[] = []
  const openStore = vi.fn(async () => {})
  const updates = createAutoUpdateController({
    windowsStore: true,
    currentVersion: '0.6.9',
    onStatus: (status) => reports.push(status),
    fetchStoreVersion: () => new Promise((resolve, reject) => answers.push({ resolve, reject })),
    openStore,
  })
  const check = (silent: boolean, answer: string | Error) => {
    const checked = updates.check({ silent })
    // Relies on `check` calling `fetchStoreVersion` before it returns. Otherwise the last entry
    // would still be that of an earlier check.
    answer instanceof Error ? answers.at(-1)!.reject(answer) : answers.at(-1)!.resolve(answer)
    return checked
  }
  const late = updates.check()
  // 0.6.10 is newer than 0.6.9 by number, though a comparison as text would put it first.
  await check(false, '0.6.10')
  // The first check is answered after the second. Its 0.6.1 must not replace the 0.6.10 that was
  // already reported.
  answers[0]!.resolve('0.6.1')
  await late
  await check(true, new Error('ENOTFOUND'))
  await check(false, new TypeError('fetch failed'))
  await check(false, '0.6.9')
  const none = { store: true, available: false, version: undefined, phase: undefined, latest: undefined }
  // Five checks give three reports: the overtaken one and the silent failure leave none.
  // `toStrictEqual` tells a field that is `undefined` from one that is absent, so each report has
  // to name the fields that it clears.
  expect(reports).toStrictEqual([
    { ...none, available: true, version: '0.6.10', phase: 'available', error: undefined },
    { ...none, error: OFFLINE },
    { ...none, latest: '0.6.9', error: undefined },
  ])
  expect(openStore).not.toHaveBeenCalled()
  // Opens the Store even though the last check found nothing newer.
  await updates.install()
  expect(openStore).toHaveBeenCalledOnce()
})

test("the Store's catalog gives its highest package version", async () => {
  const names = ['0.6.9.0', '0.6.25.0', '0.5.12.0'].map((version) => ({ PackageFullName: `A.B_${version}_x64__c` }))
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(JSON.stringify(names, null, 1)))
  // The `&` has to arrive as `%26`, or it would end the product's id and begin another parameter.
  expect(await fetchStoreVersion('9N&1', { fetchImpl })).toBe('0.6.25')
  expect(fetchImpl.mock.calls[0]![0]).toMatch(/\/v7\.0\/products\?bigIds=9N%261&market=KR&languages=ko-KR$/)
  // An answer without any package gives `null`, whereas a failed request rejects with its HTTP
  // status.
  expect(await fetchStoreVersion('9N', { fetchImpl: async () => new Response('{}') })).toBeNull()
  const down = async () => new Response('', { status: 503 })
  await expect(fetchStoreVersion('9N', { fetchImpl: down })).rejects.toThrow('Store catalog HTTP 503')
})

// Port 40412 and the digest with `a404` both contain 404, which must not be taken for an HTTP
// status. The refused connection and the checksum decide the sentence.
test.each([
  ['connect ECONNREFUSED 127.0.0.1:40412', OFFLINE],
  ['The operation timed out', OFFLINE],
  [`sha512 checksum mismatch, expected a404${createHash('sha512').digest('base64')}`, DAMAGED],
  ['ENOSPC: write', '디스크 공간이 부족해요.'],
])('the sentence for "%s"', (message, sentence) => expect(describe(new Error(message))).toBe(sentence))

test('notes of several versions become lines', () => {
  // A note may be an object or a plain string; `null` and the number are left out without leaving
  // an empty line.
  expect(releaseNotesText([{ note: 'a' }, { note: null }, 'b', 3])).toBe('a\nb')
})
