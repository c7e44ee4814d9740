import { changeFile } from '../base/change-file.js'
import type { ConversationRecord } from '../shared/tasks.js'
import { type ConversationFiles, conversationText, transcriptFingerprint } from './conversation-files.js'

type Items = ConversationRecord['items']

/** Prevents data loss when two running instances of the app have the same conversation open. */
export function createTranscriptGuard(files: ConversationFiles, newId: () => string) {
  /** By file name: the fingerprint of the transcript that this instance loaded or saved last. */
  const lastSeen = new Map<string, string>()
  /** By file name: the conversation that holds the other instance's transcript, with its fingerprint. */
  const kept = new Map<string, { name: string; transcript: string }>()

  function keep(name: string, other: ConversationRecord) {
    const { isolated, worktreePath, worktreeBranch, relationshipRoot, ...rest } = other
    // The worktree stays with the original conversation.
    const place = isolated ? { projectId: null, projectPath: null } : {}
    const title = `${other.title} (다른 창)`
    const before = kept.get(name)
    const head = before && files.head(before.name)
    const untouched = head?.state === 'read' && head.transcript === before?.transcript
    const id = untouched ? head.meta.id : newId()
    const record = { ...rest, ...place, id, pinned: false, customTitle: title, title }
    changeFile(files.pathOf(`${id}.json`), () => ({ data: conversationText(record), value: record }))
    kept.set(name, { name: `${id}.json`, transcript: transcriptFingerprint(record.items) })
  }

  return {
    opened(name: string, items: Items) {
      if (!lastSeen.has(name)) lastSeen.set(name, transcriptFingerprint(items))
    },
    saved(name: string, items: Items) {
      lastSeen.set(name, transcriptFingerprint(items))
    },
    removed(name: string) {
      lastSeen.delete(name)
    },

    /** Returns the items to store. `keep` must run first: it saves the other instance's transcript separately. */
    settle(name: string, items: Items): { items: Items; keep?: () => void } {
      const last = lastSeen.get(name)
      const head = files.head(name)
      if (!last || head.state !== 'read' || head.transcript === last) return { items }
      const other = files.read(name)
      if (!other || !Array.isArray(other.items)) return { items }
      // This instance has no new items: it must not restore its older transcript.
      if (transcriptFingerprint(items) === last) return { items: other.items }
      const ownItems = new Set(items.map((item) => JSON.stringify(item)))
      if (other.items.every((item) => ownItems.has(JSON.stringify(item)))) return { items }
      return { items, keep: () => keep(name, other) }
    },
  }
}
