import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { downloadFile } from '../../base/download.js'
import { renameDownload } from '../../base/rename-file.js'
import type { VoiceModelKind, VoiceModelStatus, VoiceProgress } from '../../shared/voice.js'
import { MODELS, modelFolder } from './models.js'

/** The hub's answers for a repository that was removed, renamed or closed. */
const WITHDRAWN = [401, 403, 404]

type OnProgress = (progress: VoiceProgress) => void

const totalBytes = (kind: VoiceModelKind) => MODELS[kind].files.reduce((sum, { bytes }) => sum + bytes, 0)

/** Downloads and removes the speech models. One store per app, so that no two downloads write the same file. */
export function createModelStore(modelsFolder: string, hubUrl: () => Promise<string>, fetchImpl: typeof fetch) {
  const downloads = new Map<VoiceModelKind, { controller: AbortController; finished: Promise<void> }>()
  const removals = new Map<VoiceModelKind, Promise<unknown>>()
  const markFile = (kind: VoiceModelKind) => join(modelFolder(modelsFolder, kind), '.complete')
  const isInstalled = (kind: VoiceModelKind) => existsSync(markFile(kind))

  async function fetchFile(
    [url, copyUrl]: [url: string, copyUrl: string | null],
    path: string,
    signal: AbortSignal,
    onProgress: (received: number) => void,
  ) {
    let refusedWith: number | undefined
    const fetchChecked: typeof fetch = async (address, options) => {
      refusedWith = undefined
      const response = await fetchImpl(address, options)
      if (response.ok && response.body) return response
      refusedWith = response.status
      await response.body?.cancel()
      if (copyUrl && address !== copyUrl && WITHDRAWN.includes(response.status)) return fetchChecked(copyUrl, options)
      throw new Error(`${response.status} for ${address}`)
    }
    try {
      await mkdir(dirname(path), { recursive: true })
      await downloadFile(url, `${path}.part`, { expected: null, signal, onProgress, fetch: fetchChecked })
      await renameDownload(`${path}.part`, path)
    } catch (cause) {
      signal.throwIfAborted()
      if (refusedWith) throw new Error(`모델 파일을 받지 못했어요(${refusedWith}).`, { cause })
      throw new Error('모델 파일을 받지 못했어요. 인터넷 연결과 저장 공간을 확인해 주세요.', { cause })
    }
  }

  async function install(kind: VoiceModelKind, signal: AbortSignal, onProgress: OnProgress) {
    await removals.get(kind)
    const { repo, copy, files } = MODELS[kind]
    const hub = (await hubUrl()).replace(/\/+$/, '')
    const total = totalBytes(kind)
    let done = 0
    for (const file of files) {
      const path = join(modelFolder(modelsFolder, kind), file.path)
      const report = (bytes: number) => onProgress({ kind, received: Math.min(total, done + bytes), total })
      const urls: [string, string | null] = [
        `${hub}/${repo}/resolve/main/${file.path}`,
        copy ? `${hub}/${copy}/${file.path}` : null,
      ]
      if (!existsSync(path)) await fetchFile(urls, path, signal, report)
      done += file.bytes
    }
    signal.throwIfAborted()
    await writeFile(markFile(kind), '')
    onProgress({ kind, received: total, total, done: true })
  }

  async function uninstall(kind: VoiceModelKind) {
    const download = downloads.get(kind)
    download?.controller.abort()
    // Its own caller receives the failure. A file that it is still writing would be created again.
    await download?.finished.catch(() => {})
    // The marker first, so that a partly deleted model never counts as complete.
    await rm(markFile(kind), { force: true })
    await rm(modelFolder(modelsFolder, kind), { recursive: true, force: true, maxRetries: 3 })
  }

  return {
    isInstalled,
    status: (kind: VoiceModelKind): VoiceModelStatus => ({
      name: MODELS[kind].name,
      bytes: totalBytes(kind),
      installed: isInstalled(kind),
      downloading: downloads.has(kind),
    }),
    /** Files that an earlier attempt completed are kept. */
    async download(kind: VoiceModelKind, onProgress: OnProgress) {
      if (downloads.has(kind)) throw new Error('이미 내려받는 중이에요.')
      const controller = new AbortController()
      const finished = install(kind, controller.signal, onProgress).finally(() => downloads.delete(kind))
      downloads.set(kind, { controller, finished })
      await finished
    },
    cancelDownload: (kind: VoiceModelKind) => downloads.get(kind)?.controller.abort(),
    remove(kind: VoiceModelKind) {
      const removed = uninstall(kind)
      removals.set(kind, Promise.allSettled([removed]))
      return removed
    },
  }
}
