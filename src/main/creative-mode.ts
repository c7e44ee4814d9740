import { fileURLToPath } from 'node:url'
import { childProcesses } from '../base/child-processes.js'
import { renderCrmCreative } from '../product/creative/render-creative.js'
import { messageOf } from '../shared/message-of.js'
import type { Shell } from '../shell/shell.js'
import { openPlatform } from './open-platform.js'

const print = (stream: NodeJS.WriteStream, line: string) => new Promise((done) => stream.write(`${line}\n`, done))

/**
 * Renders one creative and exits, also while the app is open: it shares no data with it. Resolves before the shell is
 * ready, since Electron's is ready only once the entry module has been evaluated.
 */
export async function startCreativeMode([inputFile, folder]: readonly string[], { indent = 0 } = {}): Promise<Shell> {
  if (!inputFile || !folder) throw new Error('소재 입력 JSON과 출력 폴더가 필요해요.')
  const userData = childProcesses.makeTemporaryFolder('wfd-creative-')
  process.once('exit', userData.remove)
  const { shell } = await openPlatform(
    { open: false },
    {
      appFolder: fileURLToPath(new URL('../..', import.meta.url)),
      env: { ...process.env, WRENFIELD_USER_DATA_DIR: userData.path },
    },
  )
  // The app's own icon is there already.
  shell.app.dock?.hide()
  void shell.app
    .whenReady()
    .then(() => renderCrmCreative(shell, inputFile, folder))
    .then(
      (result) => print(process.stdout, JSON.stringify(result, null, indent)).then(() => 0),
      (error) => print(process.stderr, messageOf(error)).then(() => 1),
    )
    .then((code) => shell.app.exit(code))
  return shell
}
