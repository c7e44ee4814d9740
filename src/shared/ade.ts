/** Records of the change panel. */

export interface AdeFile {
  /** Relative to the repository's top folder, with forward slashes. */
  path: string
  /** Git's status letter, or "?" for an untracked file. */
  status: string
  staged: boolean
  untracked: boolean
}

export interface AdeStatus {
  isRepo: boolean
  branch: string | null
  upstream: string | null
  ahead: number
  behind: number
  files: AdeFile[]
}

export interface AdeDiff {
  path: string
  diff: string
  truncated: boolean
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
