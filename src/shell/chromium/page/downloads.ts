import { copyFile, rename, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { SaveDialogOptions } from '../../shell.js'
import type { BrowserTargets } from '../browser/browser-targets.js'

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

async function move(from: string, to: string) {
  try {
    await rename(from, to)
  } catch {
    // The target is on another disk.
    await copyFile(from, to)
  }
}

/** Asks the user where to save each download, as Electron does by default. */
export function createDownloads(
  { call, on }: BrowserTargets,
  /** Holds unfinished downloads. */
  folder: string,
  { chooseFile, log }: { chooseFile: ChooseFile; log(text: string): void },
) {
  const finished = new Map<string, (arrived: boolean) => void>()

  async function save({ guid, frameId, suggestedFilename }: Begun) {
    const arrived = new Promise<boolean>((resolve) => finished.set(guid, resolve))
    const { canceled, filePath } = await chooseFile(frameId, {
      defaultPath: join(homedir(), 'Downloads', suggestedFilename),
    })
    if (canceled) await call('Browser.cancelDownload', { guid }).catch(() => {})
    else if (await arrived) await move(join(folder, guid), filePath)
    finished.delete(guid)
    await rm(join(folder, guid), { force: true })
  }
  on<Begun>('Browser.downloadWillBegin', (begun) => {
    save(begun).catch((error) => log(`파일을 저장하지 못했어요: ${error.message}`))
  })
  on<Progress>('Browser.downloadProgress', ({ guid, state }) => {
    if (state !== 'inProgress') finished.get(guid)?.(state === 'completed')
  })

  return {
    /** For a new browser context. */
    async watch(browserContextId: string) {
      const behavior = { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true }
      await call('Browser.setDownloadBehavior', { ...behavior, browserContextId })
    },
  }
}
