/**
 * The files that a paste stands for. Table programs put a picture of the copied cells beside their text: there the text
 * is meant, unless the picture lies on the disk.
 */
export function pastedFiles(
  { files, types }: Pick<DataTransfer, 'files' | 'types'>,
  filePath: (file: File) => string,
): File[] {
  const hasText = types.includes('text/plain')
  return [...files].filter((file) => !hasText || filePath(file))
}

/** Takes files that are dropped anywhere on the page. While `accepts` says no, a drop does nothing. */
export function bindFileDrop(page: HTMLElement, accepts: () => boolean, addFiles: (files: File[]) => void): void {
  const highlight = (isOver: boolean) => page.classList.toggle('dropping', isOver)
  const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

  page.addEventListener('dragenter', (event) => {
    if (!accepts() || !carriesFiles(event)) return
    event.preventDefault()
    highlight(true)
  })
  page.addEventListener('dragover', (event) => {
    if (accepts() && carriesFiles(event)) event.preventDefault()
  })
  // The pointer leaves every element on its way; only beyond the page there is no next one. Counting them would go wrong
  // where an answer is drawn anew under the pointer.
  page.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!relatedTarget) highlight(false)
  })
  page.addEventListener('drop', (event) => {
    highlight(false)
    // Text goes where it is dropped; a file would open in place of the page.
    if (!carriesFiles(event)) return
    event.preventDefault()
    if (accepts()) addFiles([...(event.dataTransfer?.files ?? [])])
  })
}
