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

/** Accepts files that are dropped anywhere on the page, while `accepts` returns true. */
export function bindFileDrop(page: HTMLElement, accepts: () => boolean, addFiles: (files: File[]) => void): void {
  const highlight = (isOver: boolean) => page.classList.toggle('dropping', isOver)
  /** Any other drop is left to the browser, which inserts text and opens nothing. */
  function takes(event: DragEvent) {
    const isTaken = accepts() && (event.dataTransfer?.types.includes('Files') ?? false)
    if (isTaken) event.preventDefault()
    return isTaken
  }

  page.addEventListener('dragenter', (event) => takes(event) && highlight(true))
  page.addEventListener('dragover', takes)
  // `dragleave` fires for every element that the pointer leaves; `relatedTarget` is null only outside the page. Counting
  // enter and leave events would go wrong where an answer is redrawn under the pointer.
  page.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!relatedTarget) highlight(false)
  })
  page.addEventListener('drop', (event) => {
    highlight(false)
    if (takes(event)) addFiles([...(event.dataTransfer?.files ?? [])])
  })
}
