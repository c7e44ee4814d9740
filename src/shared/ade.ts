/** Records of the change panel. */

export interface AdeFile {
  /** Relative to the repository's top folder, with forward slashes. */
  path: string
  /** The old path of a file that was moved or copied. */
  from?: string
  /** Git's status letter, or "?" for an untracked file. */
  status: string
  staged: boolean
  untracked: boolean
}

export interface AdeStatus {
  isRepo: boolean
  branch: string | null
  upstream: string | null
  /** Commits that wait to be pushed, also on a branch that no remote has yet. */
  ahead: number
  behind: number
  files: AdeFile[]
}

export interface AdeDiff {
  path: string
  diff: string
  truncated: boolean
}

export interface AdePullRequest {
  url: string | null
  output: string
  /** The branch had one, which the push has updated. */
  existed: boolean
  /** Changed files that are not part of it. */
  uncommitted: number
}

export type AdeOutput = { id: string; stream: 'stdout' | 'stderr'; text: string }

/** The end of one command; `ok` is only set when it was refused. */
export interface AdeDone {
  id: string
  ok?: false
  code?: number | null
  signal?: string | null
  truncated?: boolean
  error?: string
}
