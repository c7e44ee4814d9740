import { copyFileSync, lstatSync, readFileSync, realpathSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../base/atomic-file.js'
import { childProcesses } from '../base/child-processes.js'
import { messageOf } from '../shared/message-of.js'

/** Changing commands and file changes become approval requests, which the review's policy rejects. */
export const REVIEW_CODEX_CONFIG = JSON.stringify({
  sandbox_mode: 'read-only',
  approval_policy: 'on-request',
  tools: { web_search: false },
})

/** Makes a Codex home that contains only the user's login, so that none of the user's servers and plugins is loaded. */
export function makeReviewCodexHome(path: string, login: string, link = symlinkSync) {
  const folder = childProcesses.makePrivateFolder(path)
  const reviewLogin = join(path, 'auth.json')
  try {
    link(login, reviewLogin, 'file')
  } catch {
    // Windows allows symbolic links in developer mode only, and Codex can't renew tokens in a hard link.
    try {
      copyFileSync(login, reviewLogin)
    } catch (cause) {
      folder.remove()
      throw new Error('Codex 로그인 정보를 검수 세션에 연결하지 못했어요.', { cause })
    }
  }

  /** A file in the place of the link contains the only valid tokens, unless the user's own is newer. */
  function saveReplacedLogin() {
    const entry = lstatSync(reviewLogin, { throwIfNoEntry: false })
    const own = statSync(login, { throwIfNoEntry: false })
    if (!entry?.isFile() || !own || entry.mtimeMs < own.mtimeMs) return
    // Another Codex may be reading it.
    writeFileAtomically(realpathSync(login), readFileSync(reviewLogin))
  }

  return {
    env: { WRENFIELD_CODEX_HOME: path, CODEX_CONFIG: REVIEW_CODEX_CONFIG },
    remove() {
      try {
        saveReplacedLogin()
      } catch (error) {
        console.warn('[review] 갱신된 Codex 로그인을 옮기지 못했어요:', messageOf(error))
      }
      folder.remove()
    },
  }
}
