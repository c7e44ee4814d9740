/*
 * Reads and creates folders for the file dialogs. Both functions report trouble from the file
 * system in the listing's `error` instead of throwing, so a caller has a listing to show either
 * way. `makeFolder` builds its results with `listFolder`.
 */
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import type { FolderEntry, Listing } from './protocol.js'

const MOST_ENTRIES = 5_000

/** Reads a folder for a file dialog: folders first, names in Korean order. */
export async function listFolder(path: string): Promise<Listing> {
  const folder = isAbsolute(path) ? resolve(path) : homedir()
  // At the root, `dirname` returns its own argument, so null means there is nowhere further up.
  const parent = dirname(folder) === folder ? null : dirname(folder)
  try {
    const found = await readdir(folder, { withFileTypes: true })
    // A symbolic link isn't a directory by its own entry, so its target is looked up; a broken
    // link counts as a file.
    const entries: FolderEntry[] = await Promise.all(
      found
        .filter(({ name }) => !name.startsWith('.'))
        .slice(0, MOST_ENTRIES)
        .map(async (entry) => ({
          name: entry.name,
          folder: entry.isSymbolicLink()
            ? ((await stat(join(folder, entry.name)).catch(() => null))?.isDirectory() ?? false)
            : entry.isDirectory(),
        })),
    )
    const order = new Intl.Collator('ko', { numeric: true })
    // Folders come first because true counts as 1; numeric order then puts `file2` before
    // `file10`.
    entries.sort((a, b) => Number(b.folder) - Number(a.folder) || order.compare(a.name, b.name))
    return { path: folder, parent, entries, error: '' }
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    return {
      path: folder,
      parent,
      entries: [],
      error: missing ? '폴더를 찾을 수 없어요.' : '이 폴더는 열 수 없어요.',
    }
  }
}

/** Creates a folder and returns its listing. On failure, returns the parent's listing with an error. */
export async function makeFolder(path: string, name: string): Promise<Listing> {
  const refused = async (error: string) => ({ ...(await listFolder(path)), error })
  if (!name.trim() || /[\\/\0]/.test(name) || name === '.' || name === '..')
    return refused('폴더 이름을 확인해 주세요.')
  try {
    // Without the recursive option, an existing name fails with EEXIST, which the catch below
    // relies on.
    await mkdir(join(path, name.trim()))
    return await listFolder(join(path, name.trim()))
  } catch (error) {
    const taken = (error as NodeJS.ErrnoException).code === 'EEXIST'
    return refused(taken ? '같은 이름이 이미 있어요.' : '여기에는 폴더를 만들 수 없어요.')
  }
}
