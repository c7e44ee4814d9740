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
  /** The pointer enters and leaves every element on its way. */
  let dragDepth = 0
  const setDepth = (depth: number) => {
    dragDepth = Math.max(0, depth)
    page.classList.toggle('dropping', dragDepth > 0)
  }
  const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

  page.addEventListener('dragenter', (event) => {
    if (!accepts() || !carriesFiles(event)) return
    event.preventDefault()
    setDepth(dragDepth + 1)
  })
  page.addEventListener('dragover', (event) => {
    if (accepts() && carriesFiles(event)) event.preventDefault()
  })
  page.addEventListener('dragleave', () => setDepth(dragDepth - 1))
  page.addEventListener('drop', (event) => {
    setDepth(0)
    // Text goes where it is dropped; a file would open in place of the page.
    if (!carriesFiles(event)) return
    event.preventDefault()
    if (accepts()) addFiles([...(event.dataTransfer?.files ?? [])])
  })
}
