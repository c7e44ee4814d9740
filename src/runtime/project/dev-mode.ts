import { isInsideReal } from '../../base/path-containment.js'
import { chooseOption } from '../../sessions/permissions.js'
import type { PendingToolCall, PermissionRequest } from '../../shared/sessions.js'
import { type AskUser, askPermission } from '../permission-card.js'
import { commandOf, pathsOf } from '../tool-call.js'

/** Precedes the first prompt of an agent in a development project. */
export const devGuide = (project: { path: string }, worktree: { branch: string } | null): string =>
  [
    '[렌필드 ADE 개발 모드]',
    `작업 폴더: ${project.path}`,
    '이 폴더가 현재 프로젝트다. 프로젝트의 CLAUDE.md와 AGENTS.md, 저장소 관례를 따르고 항상 한국어로 답한다.',
    '렌필드 데이터는 렌필드 MCP 도구로 읽는다. 화면 도구와 브라우저 도구는 필요할 때만 쓴다.',
    '파일 읽기, 수정, 테스트, 커밋은 바로 진행한다. git push, PR 병합, 되돌릴 수 없는 삭제(rm -rf, git reset --hard, 강제 push), 커밋하지 않은 변경을 버리는 명령(git restore, git checkout -- 파일, git stash drop), 프로젝트 폴더 밖의 파일 변경은 확인 카드가 뜨므로 사용자의 답을 기다린다.',
    ...(worktree
      ? [
          `이 폴더는 이 작업만의 별도 작업 공간이고, 브랜치는 ${worktree.branch} 로 정해져 있다. 이 브랜치에 커밋하고, 다른 브랜치를 만들거나 다른 브랜치로 옮기지 않는다.`,
        ]
      : []),
    '끝나면 바뀐 파일, 테스트 결과, 남은 일을 짧게 정리한다.',
  ].join('\n')

const isSame = (token: string | undefined, word: string) => token?.toLowerCase().replace(/\.exe$/, '') === word
/** Whether the flag is given as a word, or among single letters that are written together: `-rf` holds `f`. */
const hasFlag = (tokens: string[], letters: RegExp, word: string) =>
  tokens.some((token) => token === word || (/^-[A-Za-z]+$/.test(token) && letters.test(token)))

/** Of a program, a setting with a value, or the Windows command prompt. */
const IS_OPTION = /^-|=|^(\/[a-z])+$/i
const COMMAND_END = /;|&&|\|\|?|[\r\n()]/
/** Splits also within quotes: an unnecessary question is better than a command that is hidden in a script. */
const segmentsOf = (command: string): string[][] =>
  command
    .replace(/\\\r?\n|["'`<>]|(?<!&)&(?!&)/g, ' ')
    .split(COMMAND_END)
    .map((segment) => segment.trim().split(/\s+/).filter(Boolean))
    .map((tokens) => tokens.map((token) => (IS_OPTION.test(token) ? token : (token.split(/[\\/]/).at(-1) ?? ''))))

const OPTIONS_WITH_VALUE = ['-C', '-c', '--git-dir', '--work-tree']
const DISCARDS = '커밋하지 않은 변경을 버리는 git 명령이에요.'
const LEAVES_BRANCH =
  '별도 작업 공간의 브랜치를 바꾸는 명령이에요. 원래 브랜치로 돌아올 때까지 이 작업을 이어 갈 수 없어요.'

function riskOfGit(tokens: string[], isIsolated: boolean): string | null {
  let at = 0
  while (tokens[at]?.startsWith('-')) at += OPTIONS_WITH_VALUE.includes(tokens[at]!) ? 2 : 1
  const values = tokens.slice(at + 1)
  const branchRisk = isIsolated ? LEAVES_BRANCH : null
  switch (tokens[at]?.toLowerCase()) {
    case 'push':
      return 'git push 명령이에요.'
    case 'reset':
      return values.includes('--hard') ? 'git reset --hard 명령이에요.' : null
    case 'clean':
      return hasFlag(values, /f/, '--force') ? 'git clean -f 명령이에요.' : null
    case 'branch': {
      const deletes = hasFlag(values, /d/, '--delete')
      const isForced = hasFlag(values, /D/, '-D') || (deletes && hasFlag(values, /f/, '--force'))
      if (isForced) return '브랜치 강제 삭제 명령이에요.'
      return hasFlag(values, /m/i, '--move') ? branchRisk : null
    }
    case 'restore':
      return hasFlag(values, /S/, '--staged') && !hasFlag(values, /W/, '--worktree') ? null : DISCARDS
    case 'checkout': {
      if (hasFlag(values, /b/i, '--orphan')) return branchRisk
      // A file's name, but not a release line (`v2.x`). Another branch may be named like a file, and costs a question.
      const namesFile = values.some((value) => /^(--|\.|)$|\.(?!x$)[a-z]\w*$/i.test(value))
      return namesFile || hasFlag(values, /f/, '--force') ? DISCARDS : branchRisk
    }
    case 'switch':
      return hasFlag(values, /f/, '--force') || values.includes('--discard-changes') ? DISCARDS : branchRisk
    case 'stash':
      return ['drop', 'clear'].includes(values[0]?.toLowerCase() ?? '') ? DISCARDS : null
    default:
      return null
  }
}

/** Each flag as Unix shells, PowerShell and the Windows command prompt spell it. */
const DELETE = ['rm', 'remove-item', 'ri', 'rmdir', 'rd', 'del', 'erase']
const WITH_FOLDERS = /^(-[dfipvwx]*r[dfipvwx]*|--recursive|-rec.*|\/(.\/)*s(\/.)*)$/i
const UNASKED = /^(-[diprvwx]*f[diprvwx]*|--force|-fo.*|\/(.\/)*q(\/.)*)$/i

function riskOfSegment(tokens: string[], isIsolated: boolean): string | null {
  if (tokens.some((token) => isSame(token, 'sudo') || isSame(token, 'doas'))) return 'sudo 명령이에요.'
  for (const [at, token] of tokens.entries()) {
    const rest = tokens.slice(at + 1)
    const deletes = DELETE.some((word) => isSame(token, word))
    if (deletes && [WITH_FOLDERS, UNASKED].every((flag) => rest.some((word) => flag.test(word)))) {
      return isSame(token, 'rm') ? 'rm -rf 명령이에요.' : '폴더를 되돌릴 수 없게 지우는 명령이에요.'
    }
    const risk = isSame(token, 'git') ? riskOfGit(rest, isIsolated) : null
    if (risk) return risk
    if (isSame(token, 'gh') && isSame(rest[0], 'pr') && isSame(rest[1], 'merge')) return 'PR 병합 명령이에요.'
  }
  return null
}

/** Returns why a shell command needs the user's permission; null when it may run. An isolated task keeps its branch. */
export function riskOfCommand(command: string, isIsolated = false): string | null {
  for (const tokens of segmentsOf(command)) {
    const risk = riskOfSegment(tokens, isIsolated)
    if (risk) return risk
  }
  return null
}

/**
 * Returns why a tool call in a project needs the user's permission: it is hard to undo, or writes outside the project.
 */
export function riskOf(
  toolCall: Partial<PendingToolCall> | null | undefined,
  projectPath: string,
  isIsolated = false,
): string | null {
  if (toolCall?.kind === 'execute') return riskOfCommand(commandOf(toolCall), isIsolated)
  if (toolCall?.kind !== 'edit') return null
  const paths = pathsOf(toolCall, projectPath)
  if (paths.length === 0) return '어느 파일을 바꾸는지 알 수 없는 변경이에요.'
  const outside = paths.find((path) => !isInsideReal(projectPath, path))
  return outside ? `프로젝트 폴더 밖의 파일을 바꿔요: ${outside}` : null
}

/** Up to this length a command is shown as it is. */
const SHORT_COMMAND = 300

/** What the user is asked about: of a long command, the whole piece that needs the permission. */
function subjectOf(toolCall: PendingToolCall, isRisky: (toolCall: PendingToolCall) => boolean): string {
  const command = commandOf(toolCall)
    .replace(/\\\r?\n/g, ' ')
    .trim()
  if (command.length <= SHORT_COMMAND) return command || String(toolCall.title ?? '')
  const piece = command
    .split(COMMAND_END)
    .map((text) => text.trim())
    .find((text) => isRisky({ ...toolCall, rawInput: { command: text } }))
  if (!piece) return command
  return `${command.startsWith(piece) ? '' : '… '}${piece}${command.endsWith(piece) ? '' : ' …'}`
}

/** Allows ordinary work in a project at once, and asks the user about the rest. */
export function makeDevPermissionPolicy({
  projectPath,
  isIsolated = false,
  askUser,
}: {
  projectPath: string
  isIsolated?: boolean
  askUser?: AskUser
}) {
  return async ({ toolCall, options = [] }: PermissionRequest): Promise<string | null> => {
    const reason = riskOf(toolCall, projectPath, isIsolated)
    if (!reason) return chooseOption(options, 'allow')
    const subject = subjectOf(toolCall, (call) => riskOf(call, projectPath, isIsolated) !== null)
    const isAllowed = await askPermission(askUser, `${reason}\n실행할까요?`, subject)
    return chooseOption(options, isAllowed ? 'allow' : 'reject')
  }
}
