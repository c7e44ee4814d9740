// A separate program, which Electron runs instead of the app: `npm run computer-probe`.
import { join } from 'node:path'
import { shell } from '../shell/electron.js'
import { runComputerProbe } from '../tools/computer/computer-probe.js'
import { createMacComputerDriver } from '../tools/computer/mac-driver.js'
import { prepareUserDataDir } from './open-platform.js'

const { app } = shell
const workspaceDir = prepareUserDataDir(join(app.getPath('temp'), 'wfd-computer-probe'))
app.setPath('userData', workspaceDir)

setTimeout(() => {
  console.log('실패: 40초 안에 끝나지 않았어요.')
  app.exit(1)
}, 40_000)

// Electron is ready only once this module has been evaluated, so there is no top-level await here.
void app
  .whenReady()
  .then(async () => app.exit(await runComputerProbe(createMacComputerDriver({ shell, workspaceDir }))))
