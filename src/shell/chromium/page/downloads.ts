/*
 * Lets the browser download into a private folder while the user is still choosing a place, then
 * moves the file there. Two browser events meet in `finished`: the begin event starts `save`,
 * which waits, and a final progress event wakes it. `watch` has to be called for a browser context
 * before its downloads are handled this way.
 */
import { EventEmitter, once } from 'node:events'
import { copyFile, rename, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../../../shared/message-of.js'
import type { SaveDialogOptions, ShellDownload } from '../../shell.js'
import type { BrowserTargets } from '../browser/browser-targets.js'
import { shellEvent } from '../shell-event.js'

interface Begun {
  guid: string
  frameId: string
  suggestedFilename: string
}
interface Progress {
  guid: string
  state: 'inProgress' | 'completed' | 'canceled'
}
type ChooseFile = (frameId: string, options: SaveDialogOptions) => Promise<{ canceled: boolean; filePath: string }>

/** Asks the user where to save each download, as Electron does by default. */
export function createDownloads(
  { call, on }: BrowserTargets,
  /** Holds unfinished downloads. */
  folder: string,
  {
    mayDownload,
    chooseFile,
    log,
  }: {
    /** The app may prevent a download. */
    mayDownload(frameId: string, item: ShellDownload): boolean
    chooseFile: ChooseFile
    log(text: string): void
  },
) {
  // Tells success by its result and logs a failure instead of throwing, so that `save` can go on
  // to report it. After a copy the source is still there, and `save` removes it.
  async function move(from: string, to: string) {
    try {
      // Renaming fails when the target is on another disk.
      await rename(from, to).catch(() => copyFile(from, to))
      return true
    } catch (error) {
      log(`파일을 저장하지 못했어요: ${messageOf(error)}`)
      return false
    }
  }

  // Filled by `save` under the download's guid, and emptied once its outcome is known.
  const finished = new Map<string, (arrived: boolean) => void>()

  async function save({ guid, frameId, suggestedFilename }: Begun) {
    const events = new EventEmitter()
    let savePath = ''
    const cancel = () => call('Browser.cancelDownload', { guid }).catch(() => {})
    const item = { getSavePath: () => savePath, cancel: () => events.emit('cancel') }
    if (!mayDownload(frameId, Object.assign(events, item))) return cancel()
    // Registered before the dialog opens, because a small file can be complete long before the
    // user answers. The promise keeps the outcome until then.
    const arrived = new Promise<boolean>((resolve) => finished.set(guid, resolve))
    const { canceled, filePath } = await chooseFile(frameId, {
      defaultPath: join(homedir(), 'Downloads', suggestedFilename),
    })
    savePath = canceled ? '' : filePath
    if (canceled) await cancel()
    // The order matters: a cancelled dialog waits for nothing, and the file is moved only once it
    // is complete.
    const isSaved = !canceled && (await arrived) && (await move(join(folder, guid), filePath))
    finished.delete(guid)
    if (!canceled && !isSaved) {
      // As in Electron, one that breaks off isn't done until it is cancelled, which is possible only after this event.
      events.emit('updated', shellEvent(), 'interrupted')
      await once(events, 'cancel')
    }
    events.emit('done', shellEvent(), isSaved ? 'completed' : 'cancelled')
    // With `force`, a file that was already moved away or never written is no error.
    await rm(join(folder, guid), { force: true })
  }
  on<Begun>('Browser.downloadWillBegin', (begun) => {
    save(begun).catch((error) => log(`파일을 저장하지 못했어요: ${error.message}`))
  })
  on<Progress>('Browser.downloadProgress', ({ guid, state }) => {
    // Downloads that the app prevented have no entry here and are passed over.
    if (state !== 'inProgress') finished.get(guid)?.(state === 'completed')
  })

  return {
    /** For a new browser context. */
    async watch(browserContextId: string) {
      // `allowAndName` names each file by its guid, which is where `save` looks for it. Without
      // `eventsEnabled` neither event above would come.
      const behavior = { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true }
      await call('Browser.setDownloadBehavior', { ...behavior, browserContextId })
    },
  }
}
