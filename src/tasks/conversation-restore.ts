import { readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { ConversationStore } from './conversation-store.js'

const REQUEST_MS = 30_000

/** `retry`: there was no answer, and a later attempt may get one. */
export interface Restored {
  imported: number
  retry: boolean
}

interface RestoreOptions {
  wrenfieldUrl: string
  /** The user's web login; empty while nobody is signed in. */
  getCookie: () => Promise<string>
  store: Pick<ConversationStore, 'importRecord'>
  /** Remembers what was delivered once, so that a conversation which the user deletes stays deleted. */
  markerFile: string
  fetch?: typeof fetch
}

/** Takes in the conversations that the support team has recovered for this user, each of them once. */
export async function restoreConversations({
  wrenfieldUrl,
  getCookie,
  store,
  markerFile,
  fetch: send = fetch,
}: RestoreOptions): Promise<Restored> {
  const cookie = await getCookie()
  const answer = cookie && (await ask(new URL('/api/desktop/conversation-restore', wrenfieldUrl), cookie, send))
  if (!answer) return { imported: 0, retry: true }
  const offered = conversationsIn(answer)
  if (offered.length === 0) return { imported: 0, retry: false }

  const marker = readJsonFile(markerFile)
  const handled = new Set(marker.state === 'read' && Array.isArray(marker.value) ? marker.value.map(String) : [])
  let imported = 0
  for (const record of offered) {
    const id = String(record?.id ?? '')
    if (!id || handled.has(id)) continue
    try {
      const result = store.importRecord(record as ConversationRecord)
      if (result.saved) imported++
      // What was refused for its form may come again, mended.
      if (result.saved || result.exists) handled.add(id)
    } catch (error) {
      console.warn('[conversation-restore] 대화를 넣지 못했어요:', (error as Error).message)
    }
  }
  try {
    writeFileAtomically(markerFile, `${JSON.stringify([...handled])}\n`)
  } catch (error) {
    console.warn('[conversation-restore] 처리 표시를 저장하지 못했어요:', (error as Error).message)
  }
  return { imported, retry: false }
}

/** Null when the server can't be reached or doesn't answer this login. */
async function ask(url: URL, cookie: string, send: typeof fetch): Promise<string | null> {
  try {
    const response = await send(url, {
      headers: { 'x-wrenfield-desktop': '1', cookie },
      // A redirect leads to the sign-in page: no answer yet.
      redirect: 'manual',
      signal: AbortSignal.timeout(REQUEST_MS),
    })
    return response.ok ? await response.text() : null
  } catch {
    return null
  }
}

function conversationsIn(answer: string): (Partial<ConversationRecord> | null)[] {
  try {
    const { conversations } = JSON.parse(answer)
    return Array.isArray(conversations) ? conversations : []
  } catch {
    return []
  }
}
