import { readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { SecretStorage } from '../../base/encrypted-record.js'
import { singleFlight } from '../../base/single-flight.js'
import { messageOf } from '../../shared/message-of.js'
import { makeMcpConnectionPreference } from '../mcp-connection-preference.js'
import { ensureFreshToken } from './oauth.js'
import { makeTokenStore } from './oauth-token-store.js'

/** The file in a task's folder from which its proxy reads the token. */
export const TOKEN_FILE = 'mcp-proxy-token'
const TOKEN_LIFE_MS = 60 * 60_000
const LARGE_LOG = 10 * 1024 * 1024

/** Deletes tokens that a killed process has left. Newer files may belong to another running copy of the app. */
function removeOldTokens(userDataDir: string, now: number) {
  const folder = join(userDataDir, 'task-runtime')
  const entries = statSync(folder, { throwIfNoEntry: false }) ? readdirSync(folder, { withFileTypes: true }) : []
  for (const task of entries.filter((entry) => entry.isDirectory())) {
    const file = join(folder, task.name, TOKEN_FILE)
    const written = statSync(file, { throwIfNoEntry: false })?.mtimeMs
    if (written !== undefined && now - written > TOKEN_LIFE_MS) rmSync(file, { force: true })
  }
}

/**
 * The part of the connection to the shop's tools that all tasks share: the stored login, the log, and the user's last
 * choice.
 */
export function createProductLogin({
  userDataDir,
  secretStorage,
  now = Date.now,
}: {
  userDataDir: string
  secretStorage: SecretStorage | null
  now?: () => number
}) {
  const store = makeTokenStore(userDataDir, secretStorage)
  const logFile = join(userDataDir, 'mcp-proxy.log')
  try {
    removeOldTokens(userDataDir, now())
    if ((statSync(logFile, { throwIfNoEntry: false })?.size ?? 0) > LARGE_LOG) renameSync(logFile, `${logFile}.1`)
  } catch (error) {
    console.warn('[product] 지난 실행의 파일을 정리하지 못했어요:', messageOf(error))
  }

  return {
    logFile,
    preference: makeMcpConnectionPreference(userDataDir),
    /** Tasks that start at the same time share one refresh: a refresh token works once. */
    freshToken: singleFlight(() => ensureFreshToken(store)),
    save: store.save,
    forget: store.clear,
  }
}

export type ProductLogin = ReturnType<typeof createProductLogin>
