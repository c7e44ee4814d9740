import type { AdeFile, AdeStatus } from '../shared/ade.js'
import { onDemand } from '../shared/on-demand.js'

const BRANCH_LINE = /^## (?:No commits yet on )?(.+?)(?:\.\.\.(\S+))?(?: \[(.*)\])?$/
/** Both sides have changed the file, added it, or one of them has deleted it. */
const UNMERGED_RE = /U|AA|DD/
const collator = onDemand(() => new Intl.Collator())

function parseBranch(line: string) {
  if (line.startsWith('## HEAD (no branch)')) return { branch: 'HEAD', upstream: null, ahead: 0, behind: 0 }
  const [, branch = null, upstream = null, counts = ''] = BRANCH_LINE.exec(line) ?? []
  const count = (pattern: RegExp) => Number(pattern.exec(counts)?.[1] ?? 0)
  return { branch, upstream, ahead: count(/ahead (\d+)/), behind: count(/behind (\d+)/) }
}

/** Reads the output of `git status --porcelain=v1 -b -z`. */
export function parseStatus(output: string): AdeStatus {
  const [branchLine = '', ...pieces] = output.split('\0')
  const files: AdeFile[] = []
  for (let at = 0; at < pieces.length; at++) {
    const piece = pieces[at]
    if (!piece) continue
    const columns = piece.slice(0, 2)
    const untracked = columns === '??'
    const staged = !untracked && columns[0] !== ' '
    const status = UNMERGED_RE.test(columns) ? 'U' : columns.charAt(staged ? 0 : 1)
    // The old path follows a rename or a copy.
    const from = /[RC]/.test(columns) ? pieces[++at] : undefined
    files.push({ path: piece.slice(3), from, status, staged, untracked })
  }
  files.sort((a, b) => collator().compare(a.path, b.path))
  return { isRepo: true, ...parseBranch(branchLine), files }
}
