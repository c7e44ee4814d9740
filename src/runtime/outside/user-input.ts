import { extname } from 'node:path'
import { isInsideReal, resolveReal } from '../../base/path-containment.js'
import { fieldsOf, listOf } from '../../shared/read-value.js'
import type { AskRequest, AskResponse } from '../../shared/sessions.js'
import type { ConversationRecord } from '../../shared/tasks.js'

/** What the user herself has given to a conversation: her latest words, and the files that she has attached. */
export function createUserInput(
  record: Pick<ConversationRecord, 'items'> | null,
  /** The app keeps its screenshots there, beside secrets. */
  taskFolder: string,
  onWords: (words: string[]) => void,
) {
  const files = new Set<string>()
  let words: string[] = []
  let requests = 0

  const addFile = (path: unknown) => void (typeof path === 'string' && path && files.add(resolveReal(path)))
  for (const item of record?.items ?? [])
    if (item.kind === 'user') for (const file of item.files ?? []) addFile(file.source)

  function say(...texts: string[]) {
    words = [...words, ...texts]
    onWords(words)
  }

  return {
    words: () => words,
    /** How many requests there have been since the task was opened. */
    requests: () => requests,
    /** A new request. What she has said before was about something else. */
    request(text: string) {
      words = []
      requests += 1
      say(text)
    },
    /** Into the running turn. */
    say,
    attach(paths: readonly unknown[]) {
      paths.forEach(addFile)
    },
    /** A permission isn't hers in words: its button reads the same for every question. */
    answer(request: AskRequest, response: AskResponse | null) {
      if (request.kind === 'question' && request.questions.some(({ command }) => command !== undefined)) return
      say(...Object.values(fieldsOf(fieldsOf(response).answers)).flatMap((texts) => listOf(texts).map(String)))
    },
    mayRead: (path: string) =>
      files.has(resolveReal(path)) || (extname(path) === '.png' && isInsideReal(taskFolder, path)),
  }
}

export type UserInput = ReturnType<typeof createUserInput>
