import { listOf } from '../shared/read-value.js'
import type { Shell, ShellView } from '../shell/shell.js'
import { withTimeout } from './with-timeout.js'

/** A crashed page never responds. */
const DRAWING_MS = 120_000
const EMPTY_PAGE = `<!doctype html><html lang="ko"><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:">`

/** A view that no window holds would be garbage-collected while its page draws, and the page with it. */
const drawing = new Set<ShellView>()

/** Runs a script in a hidden page without access to files or the network. */
export async function runInDrawingPage(shell: Pick<Shell, 'WebContentsView'>, script: string): Promise<unknown> {
  const view = new shell.WebContentsView({
    webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false, backgroundThrottling: false },
  })
  drawing.add(view)
  const page = view.webContents
  try {
    await page.loadURL(`data:text/html,${encodeURIComponent(EMPTY_PAGE)}`)
    return await withTimeout(page.executeJavaScript(script), DRAWING_MS, '그림을 제때 그리지 못했어요')
  } finally {
    drawing.delete(view)
    if (!page.isDestroyed()) page.close()
  }
}

/** Models see no more of a larger picture. */
const LONGEST_SIDE = 1_600
const PIECE = { width: 1_000, height: 1_500, overlap: 100 }

/** Returns whether a picture is so long that its text would be lost if it were made to fit. */
export const isLongPage = (width: number, height: number) => height > 3 * width && height > 1_500

/**
 * Converts a picture of any format that a browser shows to JPEG, which every model takes: upright and, unless it keeps its
 * size, as large as models see it. A long page then comes in pieces, from top to bottom, that overlap so that each line is
 * whole in one. Resolves with none when it can't be read.
 */
export async function convertToJpeg(shell: Pick<Shell, 'WebContentsView'>, picture: Buffer, keepsSize = false) {
  const converted = await runInDrawingPage(
    shell,
    `(async () => {
      const bytes = Uint8Array.fromBase64('${picture.toString('base64')}')
      const source = await createImageBitmap(new Blob([bytes])).catch(() => null)
      if (!source) return []
      const { width, height } = source
      const isLong = ${!keepsSize} && (${isLongPage})(width, height)
      const scale = Math.min(1, isLong ? ${PIECE.width} / width : ${keepsSize ? Infinity : LONGEST_SIDE} / Math.max(width, height))
      const longest = isLong ? ${PIECE.height} / scale : height
      const pieces = []
      for (let top = 0, end = 0; end < height; top = end - ${PIECE.overlap} / scale) {
        end = Math.min(height, top + longest)
        const canvas = document.createElement('canvas')
        canvas.width = Math.max(1, Math.round(width * scale))
        canvas.height = Math.max(1, Math.round((end - top) * scale))
        const context = canvas.getContext('2d')
        context.imageSmoothingQuality = 'high'
        context.fillStyle = 'white'
        context.fillRect(0, 0, canvas.width, canvas.height)
        context.drawImage(source, 0, top, width, end - top, 0, 0, canvas.width, canvas.height)
        pieces.push(canvas.toDataURL('image/jpeg', 0.8))
      }
      return pieces
    })()`,
  )
  return listOf(converted).flatMap((url) => {
    const data = /^data:image\/jpeg;base64,(.+)$/.exec(String(url))?.[1]
    return data ? [Buffer.from(data, 'base64')] : []
  })
}
