import http, { type IncomingMessage, type RequestOptions } from 'node:http'
import https from 'node:https'
import { AppUpdater, type DownloadUpdateOptions } from 'electron-updater/out/AppUpdater.js'
import { ElectronHttpExecutor } from 'electron-updater/out/electronHttpExecutor.js'
import type { ShellApp } from '../shell.js'

class NodeHttpExecutor extends ElectronHttpExecutor {
  override createRequest(options: RequestOptions, onResponse: (response: IncomingMessage) => void) {
    const request = (options.protocol === 'https:' ? https : http).request(options, onResponse)
    // The executor only uses what the requests of both clients have in common.
    return request as unknown as Electron.ClientRequest
  }
}

/** electron-updater on plain Node: it reads the macOS feed, downloads and verifies. Installing is up to the caller. */
export function createNodeUpdater(app: Pick<ShellApp, 'getVersion' | 'getPath'>, install: (archive: string) => void) {
  let archive = ''
  const userDataPath = app.getPath('userData')
  const adapter = {
    version: app.getVersion(),
    name: 'Wrenfield',
    isPackaged: false,
    appUpdateConfigPath: '',
    userDataPath,
    baseCachePath: userDataPath,
    // The lifecycle hooks do nothing: neither quitting nor relaunching happens through this
    // adapter.
    whenReady: async () => {},
    relaunch() {},
    quit() {},
    onQuit() {},
  }

  class NodeUpdater extends AppUpdater {
    readonly httpExecutor = new NodeHttpExecutor()

    constructor() {
      super(null, adapter)
    }

    protected doDownloadUpdate(downloadUpdateOptions: DownloadUpdateOptions) {
      const { provider, info } = downloadUpdateOptions.updateInfoAndProvider
      // On arm64 the path must end in `-arm64.zip`. Matching the pathname ignores any query in the
      // address.
      const fileInfo = provider.resolveFiles(info).find(({ url }) => url.pathname.endsWith(`-${process.arch}.zip`))
      if (!fileInfo) throw new Error(`the feed lists no archive for ${process.arch}`)
      return this.executeDownload({
        fileExtension: 'zip',
        fileInfo,
        downloadUpdateOptions,
        task: (file, options) => this.httpExecutor.download(fileInfo.url, file, options),
        done: async (event) => {
          // Stored before the event goes out, since a listener may call `quitAndInstall` at once.
          archive = event.downloadedFile
          this.dispatchUpdateDownloaded(event)
        },
      })
    }

    quitAndInstall() {
      install(archive)
    }
  }

  // On Linux it would request a feed that no release publishes.
  return Object.assign(new NodeUpdater(), { _testOnlyOptions: { platform: 'darwin' } })
}
