import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { AppContext } from './app-context.js'

/** Answers what a chat page asks about a picture, video or sound that it shows. */
export function connectMediaRequests({ bridge, shell, frame, mediaServer }: AppContext) {
  bridge.handle('agent.allowMedia', (_event, source) => mediaServer.allow(String(source)))

  bridge.handle('agent.saveMedia', async (_event, source) => {
    try {
      const medium = await mediaServer.savable(String(source))
      if (!medium.ok) return medium
      // The system's own question comes before a file is replaced.
      const { canceled, filePath } = await shell.dialog.showSaveDialog(frame.window, {
        defaultPath: join(shell.app.getPath('downloads'), medium.name),
      })
      if (canceled || !filePath) return { ok: false, canceled: true }
      await copyFile(medium.filename, filePath)
      return { ok: true, path: filePath }
    } catch (error) {
      console.warn('[media] 저장하지 못했어요:', (error as Error).message)
      return { ok: false, error: '저장하지 못했어요.' }
    }
  })
}
