import { statSync } from 'node:fs'
import { basename } from 'node:path'

/** A file as a page sees it, with its path. */
export interface GivenFile {
  name: string
  size: number
  lastModified: number
  path: string
}

/** The files that a DevTools command gives to a page: dropped ones, and those chosen in a dialog. */
export function filesIn(parameters: { files?: string[]; data?: { files?: string[] } } = {}): GivenFile[] {
  const paths = parameters.files ?? parameters.data?.files ?? []
  return paths.flatMap((path) => {
    const found = statSync(path, { throwIfNoEntry: false })
    return found ? [{ name: basename(path), size: found.size, lastModified: found.mtimeMs, path }] : []
  })
}
