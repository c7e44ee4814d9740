/**
 * The files of a paste event. Spreadsheet programs add a picture of the copied cells to their text: then the text is
 * meant, unless the picture is a file on the disk.
 */
export function pastedFiles(
  { files, types }: Pick<DataTransfer, 'files' | 'types'>,
  filePath: (file: File) => string,
): File[] {
  const hasText = types.includes('text/plain')
  return [...files].filter((file) => !hasText || filePath(file))
}

const sourceOf = (target: EventTarget | null) => (target instanceof HTMLImageElement && target.dataset.source) || ''

/**
 * Accepts files that are dropped anywhere on the page, and pictures of the conversation, by their path. While `accepts`
 * returns false, a drop does nothing.
 */
export function bindFileDrop(
  page: HTMLElement,
  accepts: () => boolean,
  { addFiles, addPath }: { addFiles(files: File[]): void; addPath(path: string): void },
): void {
  /** Remembered here, since some platforms pass a dragged picture on without its file. */
  let draggedPath = ''
  const highlight = (isOver: boolean) => page.classList.toggle('dropping', isOver)
  const carriesFiles = ({ dataTransfer }: DragEvent) =>
    Boolean(draggedPath) || (dataTransfer?.types.includes('Files') ?? false)

  page.addEventListener('dragstart', ({ target }) => {
    const source = sourceOf(target)
    draggedPath = /^(?:\/|[a-z]:)/i.test(source) ? source : ''
  })
  page.addEventListener('dragend', () => {
    draggedPath = ''
  })
  page.addEventListener('dragenter', (event) => {
    if (!accepts() || !carriesFiles(event)) return
    event.preventDefault()
    highlight(true)
  })
  page.addEventListener('dragover', (event) => {
    if (accepts() && carriesFiles(event)) event.preventDefault()
  })
  // `dragleave` fires for every element that the pointer leaves; `relatedTarget` is null only outside the page. Counting
  // enter and leave events would go wrong where an answer is redrawn under the pointer.
  page.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!relatedTarget) highlight(false)
  })
  page.addEventListener('drop', (event) => {
    highlight(false)
    // Dropped text is inserted by the browser; a dropped file would replace the page.
    if (!carriesFiles(event)) return
    event.preventDefault()
    const path = draggedPath
    draggedPath = ''
    if (!accepts()) return
    if (path) addPath(path)
    else addFiles([...(event.dataTransfer?.files ?? [])])
  })
}
