import { lstatSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { flushFolder } from '../../base/atomic-file.js'

const CONVERSATION_ID = /^[A-Za-z0-9-]+$/
const isId = (id: unknown): id is string => typeof id === 'string' && CONVERSATION_ID.test(id)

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
        const isMarked = (error as NodeJS.ErrnoException).code === 'EEXIST' && lstatSync(path).isFile()
        if (!isMarked) throw error
      }
      flushFolder(folder)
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
