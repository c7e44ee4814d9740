import type { EventEmitter } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ShellApp } from './shell.js'
import type { Updater } from './updater.js'

/** Of electron-updater's `MacUpdater`, which passes each download on to Electron's own updater. */
interface MacUpdater {
  squirrelDownloadedUpdate: boolean
  readonly nativeUpdater: EventEmitter
  on(event: 'update-downloaded', listener: () => void): unknown
}

/**
 * `MacUpdater` remembers for good that Electron's updater holds an update, and that it should restart. With a newer
 * download it would install the older one, or restart without consent.
 */
export function forgetEarlierUpdates(updater: MacUpdater) {
  const { nativeUpdater } = updater
  updater.on('update-downloaded', () => {
    updater.squirrelDownloadedUpdate = false
    nativeUpdater.removeAllListeners('update-downloaded')
    nativeUpdater.on('update-downloaded', () => {
      updater.squirrelDownloadedUpdate = true
    })
  })
}

/** Loads the platform's updater. Outside of Electron, `install` replaces the final installation step. */
export async function openUpdater(
  app: Pick<ShellApp, 'isPackaged' | 'getVersion' | 'getPath'>,
  install: (archive: string) => void = (archive) => {
    throw new Error(`only the Electron app can install an update: ${archive}`)
  },
): Promise<Updater> {
  const updater = process.versions.electron
    ? (await import('electron-updater')).default.autoUpdater
    : (await import('./chromium/node-updater.js')).createNodeUpdater(app, install)
  updater.logger = null
  if ('squirrelDownloadedUpdate' in updater) forgetEarlierUpdates(updater as unknown as MacUpdater)
  if (!app.isPackaged) {
    // A download reads this file even when the feed was set by hand. Packaging writes the real one.
    const path = join(app.getPath('userData'), 'dev-app-update.yml')
    await writeFile(path, 'updaterCacheDirName: wrenfield-desktop-dev-updater\n')
    updater.updateConfigPath = path
  }
  return updater
}
