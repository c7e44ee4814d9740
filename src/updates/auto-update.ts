import type { UpdateStatus } from '../shared/app-state.js'
import type { Updater } from '../shell/updater.js'
import { createStoreUpdates, type StoreOptions } from './store-updates.js'
import { describe, fullText, releaseNotesText } from './update-text.js'

export interface UpdateController {
  /** Never rejects: an error is reported in the status, unless the check is silent. */
  check(options?: { silent?: boolean }): Promise<UpdateStatus>
  /** Moves the known update one step on: the download, or the question whether to restart. */
  install(): Promise<UpdateStatus>
  readonly status: UpdateStatus
}

interface FeedOptions extends Pick<StoreOptions, 'onStatus' | 'log'> {
  autoUpdater: Updater
  /** Replaces the feed that packaging wrote into the app. */
  feedUrl?: string | null
  confirmInstall?(question: { version: string; busy: boolean }): Promise<boolean>
  isBusy?(): boolean
}

/** The app state keeps omitted fields, so fields to clear are set to undefined. */
const NO_UPDATE: UpdateStatus = { available: false, phase: undefined, error: undefined }

/** Keeps the app up to date. Nothing is downloaded before the user asks, and nothing restarts without consent. */
export function createAutoUpdateController(
  options: (FeedOptions & { windowsStore?: false }) | (StoreOptions & { windowsStore: true }),
): UpdateController {
  return options.windowsStore ? createStoreUpdates(options) : createFeedUpdates(options)
}

function createFeedUpdates(options: FeedOptions): UpdateController {
  const { autoUpdater, feedUrl, onStatus, log, confirmInstall = async () => true, isBusy = () => false } = options
  let status: UpdateStatus = { available: false }
  let confirmation: Promise<void> | null = null
  let checking: { silent: boolean } | null = null

  function replace(next: UpdateStatus) {
    status = next
    onStatus(next)
  }
  const change = (fields: UpdateStatus) => replace({ ...status, ...fields })
  /** The download has begun or is done. */
  const isUnderWay = () => status.phase !== undefined && status.phase !== 'available'

  async function askAndRestart() {
    change({ phase: 'confirming', error: undefined })
    try {
      const agreed = await confirmInstall({ version: status.version ?? '', busy: isBusy() })
      // macOS checks the signature while the question is open. After a refusal there is nothing to restart into.
      if (status.phase !== 'confirming') return
      change({ phase: agreed ? 'installing' : 'ready' })
      if (agreed) autoUpdater.quitAndInstall(false, true)
    } catch (error) {
      log?.(`업데이트 설치 확인 오류: ${fullText(error)}`)
      change({ phase: 'ready', error: describe(error) })
    }
  }

  function restartIfConfirmed() {
    confirmation ??= askAndRestart().finally(() => {
      confirmation = null
    })
    return confirmation
  }

  async function download() {
    change({ phase: 'downloading', percent: 0, error: undefined })
    try {
      await autoUpdater.downloadUpdate()
    } catch (error) {
      log?.(`업데이트 다운로드 오류: ${fullText(error)}`)
      if (status.phase === 'downloading') change({ phase: 'available', error: describe(error) })
    }
  }

  autoUpdater.autoDownload = false
  autoUpdater.autoInstallOnAppQuit = true
  if (feedUrl) {
    autoUpdater.forceDevUpdateConfig = true
    autoUpdater.setFeedURL({ provider: 'generic', url: feedUrl })
  }

  autoUpdater.on('update-available', ({ version, releaseNotes }) => {
    const found = { available: true, version, notes: releaseNotesText(releaseNotes), error: undefined }
    const { phase, percent } = status
    const goesOn = isUnderWay() && version === status.version
    replace(goesOn ? { ...found, phase, percent } : { ...found, phase: 'available' })
  })
  autoUpdater.on('update-not-available', () => replace({ ...NO_UPDATE }))
  autoUpdater.on('download-progress', ({ percent }) => change({ phase: 'downloading', percent: Math.round(percent) }))
  autoUpdater.on('update-downloaded', () => {
    if (confirmation) return
    change({ phase: 'ready', percent: 100 })
    void restartIfConfirmed()
  })
  autoUpdater.on('error', (error) => {
    log?.(`업데이트 오류: ${fullText(error)}`)
    if (checking?.silent && !status.available) replace({ ...NO_UPDATE })
    else if (checking && isUnderWay()) change({ error: describe(error) })
    else change({ phase: status.available ? 'available' : undefined, error: describe(error) })
  })

  return {
    async check({ silent = false } = {}) {
      checking = { silent }
      try {
        // The updater skips the check of an app that was started from its sources, and reports nothing.
        const result = await autoUpdater.checkForUpdates()
        if (result === null && !silent) replace({ ...NO_UPDATE, error: '설치한 앱에서만 확인할 수 있어요.' })
      } catch (failure) {
        log?.(`업데이트 확인 오류: ${fullText(failure)}`)
        const error = silent ? undefined : describe(failure)
        // An unreachable feed doesn't affect a running or finished download.
        replace({ ...(isUnderWay() ? status : NO_UPDATE), error })
      } finally {
        checking = null
      }
      return status
    },
    async install() {
      if (!status.available) throw new Error('설치할 업데이트가 없습니다.')
      if (confirmation || status.phase === 'ready') await restartIfConfirmed()
      else if (!isUnderWay()) await download()
      return status
    },
    get status() {
      return status
    },
  }
}
