import { join } from 'node:path'

/** The folder of a task's shop token, its pinned shop, and its last screenshot of another application. */
export const taskFolder = (userDataDir: string, taskId: string) => join(userDataDir, 'task-runtime', taskId)
