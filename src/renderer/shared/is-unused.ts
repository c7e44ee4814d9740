import { storedDrafts } from './draft-keys.js'

/** A task that is as good as a new one: it holds no message, not even an unsent one, and has no files of its own. */
export const isUnused = (task: { id: string; isEmpty: boolean; isolated: boolean }): boolean =>
  task.isEmpty && !task.isolated && storedDrafts(task.id).length === 0
