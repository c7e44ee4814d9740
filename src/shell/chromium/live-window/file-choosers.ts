/*
 * Lets a dialog supplied by the caller answer the file choosers that a page opens, over the page's
 * DevTools connection. `answerFileChoosers` turns interception on and listens; for each event it
 * reads the field's attributes, builds dialog options from them with the help of `fileTypes`, and
 * puts the chosen paths into that same field.
 */
import type { FileFilter, OpenDialogOptions } from '../../shell.js'
import type { DrawnView, PageConnection } from '../surface.js'
import { logFailure } from './log-failure.js'

/**
 * Keys are in lower case because `fileTypes` lowers each part before the lookup.
 */
const KINDS: Record<string, string[]> = {
  'image/*': ['png', 'jpg', 'jpeg', 'jfif', 'gif', 'webp', 'avif', 'bmp', 'svg', 'heic', 'heif', 'tif', 'tiff'],
  'video/*': ['mp4', 'mov', 'webm', 'mkv', 'avi', 'm4v'],
  'audio/*': ['mp3', 'wav', 'm4a', 'aac', 'ogg', 'flac'],
  'application/pdf': ['pdf'],
  'text/csv': ['csv'],
  'text/plain': ['txt'],
  'application/json': ['json'],
  'image/png': ['png'],
  'image/jpeg': ['jpg', 'jpeg', 'jfif'],
  'video/mp4': ['mp4'],
}

/** Converts a field's `accept` to file filters. Returns none if it has a type that isn't listed above. */
export function fileTypes(accept: string): FileFilter[] {
  const wanted = accept.split(',').map((part) => part.trim().toLowerCase())
  // An empty string marks a part that can't be translated, and one is enough to drop the filter.
  // `.PNG, image/jpeg` gives png, jpg, jpeg and jfif; `.png, font/ttf` gives no filter, since png
  // alone would leave out files that the field accepts. An empty `accept` ends the same way.
  const extensions = wanted.flatMap((part) => (part.startsWith('.') ? [part.slice(1)] : (KINDS[part] ?? [''])))
  return extensions.includes('') ? [] : [{ name: '고를 수 있는 파일', extensions }]
}

/** Opens the live window's file dialog when a page opens a file chooser. */
export function answerFileChoosers(
  page: PageConnection & Pick<DrawnView, 'toolChoosesFiles'>,
  choose: (options: OpenDialogOptions) => Promise<{ filePaths: string[] }>,
): () => void {
  const answer = async (mode: string, backendNodeId: number) => {
    const { node } = await page.call<{ node: { attributes?: string[] } }>('DOM.describeNode', { backendNodeId })
    // Alternating names and values.
    const pairs = node.attributes ?? []
    const attributes = new Map(
      pairs.flatMap((name, at) => (at % 2 === 0 ? [[name, pairs[at + 1] ?? ''] as const] : [])),
    )
    const several = mode === 'selectMultiple' ? (['multiSelections'] as const) : []
    const { filePaths } = await choose({
      properties: [attributes.has('webkitdirectory') ? 'openDirectory' : 'openFile', ...several],
      filters: fileTypes(attributes.get('accept') ?? ''),
    })
    // No paths means the dialog was cancelled, so the field is left untouched.
    if (filePaths.length > 0) await page.call('DOM.setFileInputFiles', { files: filePaths, backendNodeId })
  }
  page.call('Page.setInterceptFileChooserDialog', { enabled: true }).catch(logFailure)
  return page.on<{ mode: string; backendNodeId?: number }>('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
    // Without a node id there is no field to fill. `toolChoosesFiles` is read at each event, so a
    // change to it counts from the next chooser on.
    if (backendNodeId !== undefined && !page.toolChoosesFiles) answer(mode, backendNodeId).catch(logFailure)
  })
}
