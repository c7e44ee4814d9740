/*
 * Stores lists of attachments in IndexedDB, each under the id it is given; the first load or save
 * opens the connection, and later ones share it.
 */
import type { ChatAttachment } from '../../../shared/prompts.js'

const STORE = 'files'

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open('drafts', 1)
    // The store has no key path, so `put` must be given the key.
    request.onupgradeneeded = () => request.result.createObjectStore(STORE)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}

/** The attachments of unsent messages, by conversation. Pasted pictures would soon fill `localStorage`. */
export function createDraftFiles() {
  // Holds the promise, not the database: calls made while it opens wait for the same connection.
  let database: Promise<IDBDatabase> | undefined

  async function run<T>(mode: IDBTransactionMode, act: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    database ??= openDatabase()
    const request = act((await database).transaction(STORE, mode).objectStore(STORE))
    return new Promise((resolve, reject) => {
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error)
    })
  }

  return {
    load: async (id: string): Promise<ChatAttachment[]> => (await run('readonly', (store) => store.get(id))) ?? [],
    // An empty list deletes the entry, and `load` then falls back to `[]`.
    save: (id: string, files: readonly ChatAttachment[]) =>
      run('readwrite', (store): IDBRequest => (files.length > 0 ? store.put(files, id) : store.delete(id))),
  }
}
