/*
 * Passes a page's media requests to the media server, which decides what may be shown or saved.
 * Saving asks the server for the file and a name, lets the user choose the place, and copies the
 * file there.
 */
import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { MediaServer } from '../../media/media-server.js'
import type { Services } from '../../runtime/services.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'

/** Handles a chat page's requests about a picture, video or sound that it shows. */
export function connectMediaRequests(
  { bridge, shell, window }: Pick<Services, 'bridge' | 'shell' | 'window'>,
  mediaServer: MediaServer,
) {
  bridge.handle('agent.allowMedia', (_event, source) => mediaServer.allow(String(source)))

  bridge.handle('agent.saveMedia', async (_event, source) => {
    try {
      const medium = await mediaServer.savable(String(source))
      if (!medium.ok) return medium
      // The system's dialog asks before it replaces a file.
      const { canceled, filePath } = await shell.dialog.showSaveDialog(window, {
        defaultPath: join(shell.app.getPath('downloads'), medium.name),
      })
      // Cancelling is no error, so the page gets a mark and no message to show.
      if (canceled || !filePath) return { ok: false, canceled: true }
      // A failed copy, such as into a folder that is gone, lands in the catch below.
      await copyFile(medium.filename, filePath)
      return { ok: true, path: filePath }
    } catch (error) {
      console.warn('[media] 저장하지 못했어요:', messageOf(error))
      return refuse('저장하지 못했어요.')
    }
  })
}
