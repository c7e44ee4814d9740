import { extname } from 'node:path'
import { comparablePath, isInsideReal, resolveReal } from '../../base/path-containment.js'
import type { ConversationRecord } from '../../shared/tasks.js'

/** What the user herself has given to a conversation: her requests, and the files that she has attached. */
export function createUserInput(
  record: Pick<ConversationRecord, 'items'> | null,
  /** The app keeps its screenshots there, beside secrets. */
  taskFolder: string,
  attachmentsFolder: string,
) {
  const files = new Set<string>()
  let requests = 0

  const addFile = (path: unknown) =>
    void (typeof path === 'string' && path && files.add(comparablePath(resolveReal(path))))
  for (const item of record?.items ?? [])
    if (item.kind === 'user') for (const file of item.files ?? []) addFile(file.source)

  return {
    /** How many there have been since the task was opened. */
    requests: () => requests,
    request() {
      requests += 1
    },
    attach(paths: readonly unknown[]) {
      paths.forEach(addFile)
    },
    mayRead: (path: string) =>
      files.has(comparablePath(resolveReal(path))) ||
      isInsideReal(attachmentsFolder, path) ||
      (extname(path) === '.png' && isInsideReal(taskFolder, path)),
  }
}

export type UserInput = ReturnType<typeof createUserInput>
