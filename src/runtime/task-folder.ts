import { join } from 'node:path'

/** The folder of a task's shop token, its pinned shop, and its last screenshot of another application. */
export const taskFolder = (userDataDir: string, taskId: string) => join(userDataDir, 'task-runtime', taskId)

/** The folder of pasted pictures, and of what the app has converted for the agent. Old files are deleted at each start. */
export const attachmentsFolder = (userDataDir: string, taskId: string) => join(userDataDir, 'attachments', taskId)
