import { closeSync, fsyncSync, lstatSync, mkdirSync, openSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const CONVERSATION_ID = /^[A-Za-z0-9-]+$/
const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? ''
const isId = (id: unknown): id is string => typeof id === 'string' && CONVERSATION_ID.test(id)

function syncFolder(folder: string) {
  // Windows can't open a folder to flush it.
  if (process.platform === 'win32') return
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } catch (error) {
    if (!['EINVAL', 'ENOTSUP'].includes(codeOf(error))) throw error
  } finally {
    closeSync(handle)
  }
}

/** Stores permanently which conversations have used the computer tools; a mark outlives its conversation. */
export function createPrivateMarks(folder: string) {
  return {
    /** Throws unless the mark is on the disk when this returns. */
    markPrivateConversation(id: string) {
      if (!isId(id)) throw new Error('대화 식별자가 올바르지 않아요.')
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      const path = join(folder, id)
      try {
        writeFileSync(path, 'private\n', { flag: 'wx', mode: 0o600, flush: true })
      } catch (error) {
        if (codeOf(error) !== 'EEXIST' || !lstatSync(path).isFile()) throw error
      }
      syncFolder(folder)
    },

    /** Also true whenever it can't be determined. */
    isPrivateConversation(id: string | null): boolean {
      if (id === null) return false
      if (!isId(id)) return true
      try {
        const found = lstatSync(folder, { throwIfNoEntry: false })
        return !!found && (!found.isDirectory() || !!lstatSync(join(folder, id), { throwIfNoEntry: false }))
      } catch {
        return true
      }
    },
  }
}
