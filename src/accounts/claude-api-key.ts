/*
 * Keeps one API key and its on/off switch in memory, backed by an encrypted file in the user data
 * folder. `state` and `env` answer from memory; `save` first reloads when the file's identity
 * differs from the last one seen, then checks the request and stores it. A record of null means a
 * file that couldn't be read, which differs from having no key: while it lasts, a change of the
 * switch alone is refused.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { keepDamagedFile, readWhenFree, writeFileAtomically } from '../base/atomic-file.js'
import { fileIdentity } from '../base/change-file.js'
import { decode, encode, type SecretStorage } from '../base/encrypted-record.js'
import type { ClaudeApiKeyState } from '../shared/accounts.js'
import { messageOf } from '../shared/message-of.js'
import { isRecord } from '../shared/read-value.js'

const UNREADABLE = 'Claude API 키 파일을 읽지 못했어요. 새 키를 등록하거나 키를 지워 주세요.'

interface KeyRecord {
  key: string | null
  enabled: boolean
}
const NO_KEY: KeyRecord = { key: null, enabled: false }

/** Stores the user's Anthropic API key, and whether Claude uses it instead of the subscription. */
export function makeClaudeApiKey(userDataDir: string, storage?: SecretStorage | null) {
  const path = join(userDataDir, 'claude-api-key.bin')
  // Taken before the read: if the file changes in between, this identity is out of date and the
  // next `save` loads again.
  let known = fileIdentity(path)
  /** Null while the file can't be read. */
  let record = load()
  let warned = false

  function load(): KeyRecord | null {
    if (!existsSync(path)) return NO_KEY
    try {
      const stored = decode(readWhenFree(path), storage)
      if (!isRecord(stored)) return null
      // A blank key counts as none: `{ key: ' ', enabled: true }` loads as a null key that is
      // disabled.
      const key = (typeof stored.key === 'string' && stored.key.trim()) || null
      return { key, enabled: key !== null && stored.enabled === true }
    } catch (error) {
      console.warn('[claude-api-key] the key file could not be opened:', messageOf(error))
      return null
    }
  }

  function store(next: KeyRecord) {
    const bytes = encode(next, storage)
    if (bytes) {
      if (!record) keepDamagedFile(path)
      writeFileAtomically(path, bytes)
    } else if (!warned) {
      warned = true
      console.warn('[claude-api-key] secret storage is unavailable: the key is kept in memory only and is not saved')
    }
    // Without this, the next `save` would take this write for another copy's and load again.
    known = fileIdentity(path)
    record = next
  }

  return {
    state: (): ClaudeApiKeyState => ({
      hasKey: Boolean(record?.key),
      enabled: record?.enabled ?? false,
      error: record ? null : UNREADABLE,
    }),
    env: (): Record<string, string> => (record?.key && record.enabled ? { ANTHROPIC_API_KEY: record.key } : {}),
    /** A new key never changes whether Claude uses it. */
    save({ key, enabled }: { key?: unknown; enabled?: unknown }) {
      // A second running copy of the app may have changed it.
      if (fileIdentity(path) !== known) record = load()
      if (!record && typeof key !== 'string') throw new Error(UNREADABLE)
      // A copy, so that a request refused below leaves the record and the shared `NO_KEY` as they
      // were.
      const next = { ...(record ?? NO_KEY) }
      if (typeof key === 'string') next.key = key.trim()
      if (next.key === '') throw new Error('API 키를 입력해 주세요.')
      if (typeof enabled === 'boolean') next.enabled = enabled
      if (next.enabled && !next.key) throw new Error('먼저 API 키를 등록해 주세요.')
      store(next)
    },
    remove() {
      rmSync(path, { recursive: true, force: true })
      known = null
      record = NO_KEY
    },
  }
}
