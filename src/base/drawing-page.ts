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

/** Converts a picture of any format that a browser shows to WebP. Resolves with null when it can't be read. */
export async function convertToWebp(shell: Pick<Shell, 'WebContentsView'>, picture: Buffer): Promise<Buffer | null> {
  const converted = await runInDrawingPage(
    shell,
    `(async () => {
      const bytes = Uint8Array.fromBase64('${picture.toString('base64')}')
      const source = await createImageBitmap(new Blob([bytes])).catch(() => null)
      if (!source) return ''
      const { width, height } = source
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      canvas.getContext('2d').drawImage(source, 0, 0)
      return canvas.toDataURL('image/webp', 0.9)
    })()`,
  )
  const data = /^data:image\/webp;base64,(.+)$/.exec(String(converted))?.[1]
  return data ? Buffer.from(data, 'base64') : null
}
