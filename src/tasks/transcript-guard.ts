import { changeFile } from '../base/change-file.js'
import type { ConversationRecord } from '../shared/tasks.js'
import { type ConversationFiles, conversationText, transcriptMark } from './conversation-files.js'

type Items = ConversationRecord['items']

/** Two running copies of the app can have one conversation open. Keeps either from undoing what the other one wrote. */
export function createTranscriptGuard(files: ConversationFiles, newId: () => string) {
  /** The transcript that this app's page started from or saved last. */
  const own = new Map<string, string>()
  /** Where the other copy's text of a conversation was put, and the state it had then. */
  const kept = new Map<string, { name: string; transcript: string }>()

  function keep(name: string, theirs: ConversationRecord) {
    const { isolated, worktreePath, worktreeBranch, relationshipRoot, ...rest } = theirs
    // The separate workspace stays with the conversation that it was made for.
    const place = isolated ? { projectId: null, projectPath: null } : {}
    const title = `${theirs.title} (다른 창)`
    const before = kept.get(name)
    const head = before && files.head(before.name)
    const untouched = head?.state === 'read' && head.transcript === before?.transcript
    const id = untouched ? head.meta.id : newId()
    const record = { ...rest, ...place, id, pinned: false, customTitle: title, title }
    changeFile(files.pathOf(`${id}.json`), () => ({ text: conversationText(record), value: record }))
    kept.set(name, { name: `${id}.json`, transcript: transcriptMark(record.items) })
  }

  return {
    opened(name: string, items: Items) {
      if (!own.has(name)) own.set(name, transcriptMark(items))
    },
    saved(name: string, items: Items) {
      own.set(name, transcriptMark(items))
    },
    removed(name: string) {
      own.delete(name)
    },

    /** What a save of `items` should store, and what it has to keep first. */
    settle(name: string, items: Items): { items: Items; keep?: () => void } {
      const last = own.get(name)
      const head = files.head(name)
      if (!last || head.state !== 'read' || head.transcript === last) return { items }
      const theirs = files.read(name)
      if (!theirs || !Array.isArray(theirs.items)) return { items }
      // This page has nothing new: it must not bring back its old transcript.
      if (transcriptMark(items) === last) return { items: theirs.items }
      const held = new Set(items.map((item) => JSON.stringify(item)))
      if (theirs.items.every((item) => held.has(JSON.stringify(item)))) return { items }
      return { items, keep: () => keep(name, theirs) }
    },
  }
}
