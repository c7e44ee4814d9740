/*
 * Turns git and command answers into the words and styled text of the panel. The functions work
 * from their arguments alone and touch no element.
 */
import type { AdeDiff, AdeDone, AdePullRequest, AdeStatus } from '../../../shared/ade.js'

export const NO_ANSWER = '응답이 없어요'

export const STATUS_LABEL: Record<string, string> = {
  M: '수정',
  A: '추가',
  D: '삭제',
  R: '이름 변경',
  C: '복사',
  U: '충돌',
  '?': '새 파일',
}

/**
 * Ahead by 2 and behind by 1 on main gives '↑2 ↓1 main'; zeros are left out.
 */
export function branchText({ isRepo, branch, ahead, behind }: AdeStatus) {
  if (!isRepo) return 'git 저장소 아님'
  // First, since a long name is cut off at its end.
  return `${ahead > 0 ? `↑${ahead} ` : ''}${behind > 0 ? `↓${behind} ` : ''}${branch ?? '(브랜치 없음)'}`
}

function styleOf(line: string) {
  // Tested first, since '+++' and '---' would otherwise pass for added and removed lines.
  if (/^(\+\+\+|---|@@|diff |index )/.test(line)) return 'head'
  return line.startsWith('+') ? 'added' : line.startsWith('-') ? 'removed' : null
}

/** Groups a diff into runs of lines of one style, so that a long one needs few elements. */
export function diffRuns({ diff, truncated }: AdeDiff) {
  const runs: { style: string | null; text: string }[] = []
  // Splits after each line break and keeps it, so the runs joined together give the diff
  // unchanged.
  for (const line of diff.split(/(?<=\n)/)) {
    const style = styleOf(line)
    const last = runs.at(-1)
    if (last?.style === style) last.text += line
    else runs.push({ style, text: line })
  }
  return truncated ? [...runs, { style: 'head', text: '\n[너무 길어 여기서 잘랐어요]' }] : runs
}

export function pullRequestText({ url, output, existed, uncommitted }: AdePullRequest) {
  if (!url && output) return output
  const left = uncommitted > 0 ? `커밋하지 않은 파일 ${uncommitted}개는 빼고 ` : ''
  return `${left}${existed ? '이미 있는 PR 에 올렸어요' : 'PR 을 올렸어요'}${url ? ':' : '.'}`
}

/**
 * Exit code 0 is shown as a code; the signal is used only when code is null or undefined.
 */
export function endLine({ error, code, signal }: AdeDone) {
  return error ? `\n[실행 실패: ${error}]\n` : `\n[종료 코드 ${code ?? `신호 ${signal ?? '?'}`}]\n`
}
