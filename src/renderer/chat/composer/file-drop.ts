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

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

/** Accepts files that are dropped anywhere on the page. While `accepts` returns false, a drop does nothing. */
export function bindFileDrop(page: HTMLElement, accepts: () => boolean, addFiles: (files: File[]) => void): void {
  const highlight = (isOver: boolean) => page.classList.toggle('dropping', isOver)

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
    if (accepts()) addFiles([...(event.dataTransfer?.files ?? [])])
  })
}
