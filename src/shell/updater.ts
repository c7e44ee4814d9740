/** What the app uses of electron-updater, with its names and meanings. */
export interface Updater {
  autoDownload: boolean
  autoInstallOnAppQuit: boolean
  /** Checks although the app is not packaged. */
  forceDevUpdateConfig: boolean
  setFeedURL(feed: { provider: 'generic'; url: string }): void
  /** A failure comes twice: as an `error` event, then as the rejection. */
  checkForUpdates(): Promise<unknown>
  downloadUpdate(): Promise<unknown>
  quitAndInstall(isSilent: boolean, startAgain: boolean): void
  on(event: 'update-available', listener: (found: { version: string; releaseNotes?: unknown }) => void): unknown
  on(event: 'update-not-available' | 'update-downloaded', listener: () => void): unknown
  on(event: 'download-progress', listener: (progress: { percent: number }) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
}
