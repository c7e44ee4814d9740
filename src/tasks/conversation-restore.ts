import { readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf, listOf, parseJson } from '../shared/read-value.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { ConversationStore } from './conversation-store.js'

/** Recovered conversations can be large, and the line slow. */
const REQUEST_MS = 30_000

/** `retry`: there was no response, and a later attempt may get one. */
export interface Restored {
  imported: number
  retry: boolean
}

interface RestoreOptions {
  memberId: string
  /** Asks the shop's server as this member; null while that isn't possible. */
  request(path: string, limit: { limitMs: number }): Promise<Response | null>
  store: Pick<ConversationStore, 'importRecord'>
  /** Stores the ids of imported conversations, so that one which the user deletes isn't imported again. */
  markerFile: string
}

/** Imports the conversations that the support team has recovered for this member, each of them once. */
export async function restoreConversations({
  memberId,
  request,
  store,
  markerFile,
}: RestoreOptions): Promise<Restored> {
  const body = await bodyOf(request('/api/desktop/conversation-restore', { limitMs: REQUEST_MS }))
  if (!body) return { imported: 0, retry: true }
  const recovered = conversationsIn(body)
  if (recovered.length === 0) return { imported: 0, retry: false }

  const marker = readJsonFile(markerFile)
  const handled = new Set(marker.state === 'read' && Array.isArray(marker.value) ? marker.value.map(String) : [])
  let imported = 0
  for (const record of recovered) {
    const id = String(record?.id ?? '')
    if (!id || handled.has(id)) continue
    try {
      const result = store.importRecord({ ...(record as ConversationRecord), memberId })
      if (result.saved) imported++
      // An invalid record isn't marked as handled: the server may send it again, corrected.
      if (result.saved || result.exists) handled.add(id)
    } catch (error) {
      console.warn('[conversation-restore] 대화를 넣지 못했어요:', messageOf(error))
    }
  }
  try {
    writeFileAtomically(markerFile, `${JSON.stringify([...handled])}\n`)
  } catch (error) {
    console.warn('[conversation-restore] 처리 표시를 저장하지 못했어요:', messageOf(error))
  }
  return { imported, retry: false }
}

/** Returns the response's text; null when the server can't be reached or rejects this login. */
async function bodyOf(answer: Promise<Response | null>): Promise<string | null> {
  try {
    const response = await answer
    return response?.ok ? await response.text() : null
  } catch {
    return null
  }
}

function conversationsIn(body: string): (Partial<ConversationRecord> | null)[] {
  return listOf(fieldsOf(parseJson(body)).conversations) as (Partial<ConversationRecord> | null)[]
}
