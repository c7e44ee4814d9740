import { homedir } from 'node:os'
import { relative, resolve } from 'node:path'
import { isInsideReal, resolveReal } from '../../base/path-containment.js'
import { isDangerousToolName } from '../../product/mcp-eval-policy.js'
import { executedTool } from '../../shared/executed-tool.js'
import { fieldsOf, textOr } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'
import { parseMcpTitle, SHOP_SERVER } from '../../shared/transcript/tool-titles.js'
import { commandOf, pathsOf } from '../tool-call.js'
import { isHarmless, isNote } from './harmless-command.js'

export interface Place {
  /** Where the agent works. */
  folder: string
  /** Files outside of it that the agent may read: what the user has attached, and the app's own screenshots. */
  mayRead(path: string): boolean
}

/** Where Claude Code and OpenCode put long results and plans of their own. */
const NOTES = [
  /^\.claude[\\/](plans[\\/]|projects[\\/][^\\/]+[\\/][^\\/]+[\\/]tool-results[\\/])/,
  /^\.local[\\/]share[\\/]opencode[\\/](tool-output|plans)[\\/]/,
]
const isAgentNote = (path: string) => {
  const inHome = relative(resolveReal(homedir()), resolveReal(path))
  return NOTES.some((pattern) => pattern.test(inHome))
}

/** The app's own servers. They ask by themselves where it is necessary. */
const OWN_SERVER = /^wrenfield(-[a-z]+)?$/
/** What agents have beside commands, files and the web. None of these reaches out of the conversation. */
export const INNER_TOOL =
  /^(Skill|ToolSearch|BashOutput|Kill(Shell|Bash)|Task\w*|Todo\w*|AskUserQuestion|E(nter|xit)PlanMode|StructuredOutput|ListMcpResources(Tool)?|skill|task|todo(read|write)|invalid|question|plan_(enter|exit)|lsp)$/
/** By the name that its author has given it, a tool of another server reads, or clicks as a person would. */
const HARMLESS_NAME =
  /^(get|list|search|read|fetch|find|query|describe|view|show|check|count|whoami|click|type|fill|select|press|scroll|hover|navigate|open|tabs?|snapshot|screenshot|take|wait|back|forward|reload|close)$/i

const firstWord = (name: string) => /^[A-Za-z][a-z]*/.exec(name)?.[0] ?? ''

/** Steps to something that asks by itself: an order on the video's card, and a file's upload. */
const STEPS = [
  'define_video_style',
  'save_video_style',
  'inspect_video',
  'generate_image',
  'request_asset_upload',
  'confirm_asset_upload',
  'upload_kakao_campaign_asset',
]

/** What the agent calls in the shop; null for any other call. */
export function shopCall({ kind, title, rawInput }: Pick<PendingToolCall, 'kind' | 'title' | 'rawInput'>) {
  const named = kind === 'other' ? parseMcpTitle(title) : null
  if (named?.server !== SHOP_SERVER) return null
  const input = fieldsOf(rawInput)
  const executed = executedTool(named.name, input)
  return executed === undefined ? { name: named.name, input } : { name: executed, input: fieldsOf(input.arguments) }
}

/** A tool that isn't the app's, with its server if it has one; null for any other call. */
export function foreignTool({ kind, title, rawInput }: Pick<PendingToolCall, 'kind' | 'title' | 'rawInput'>) {
  if (kind !== 'other' || INNER_TOOL.test(title)) return null
  // OpenCode writes only "mail_send". Claude Code reads another server's files by a tool of its own.
  const [, server = textOr(fieldsOf(rawInput).server, ''), name = title] = /^([^_]+)_(.+)$/s.exec(title) ?? []
  const tool = parseMcpTitle(title) ?? { server, name }
  return OWN_SERVER.test(tool.server) ? null : tool
}

export const placeOf = ({ rawInput }: PendingToolCall, folder: string) => {
  const { cwd, workdir } = fieldsOf(rawInput)
  return resolve(folder, textOr(cwd, textOr(workdir, '.')))
}

/**
 * Returns what the user is asked before a tool call, once the conversation has read something from outside; null when it
 * may run: it looks something up, or keeps notes in its folder.
 */
export function questionFor(call: PendingToolCall, { folder, mayRead }: Place): string | null {
  const paths = pathsOf(call, folder)
  switch (call.kind) {
    case 'execute':
      return isHarmless(commandOf(call), placeOf(call, folder), folder) ? null : '명령을 실행할까요?'
    case 'edit': {
      const isKnown = paths.length > 0 && paths.every((path) => isNote(path, folder) || isAgentNote(path))
      return isKnown ? null : '파일을 바꿀까요?'
    }
    case 'read':
    case 'search': {
      const isKnown = paths.every((path) => isInsideReal(folder, path) || isAgentNote(path) || mayRead(path))
      return isKnown ? null : '작업 폴더 밖의 파일을 읽을까요?'
    }
    case 'script':
      return '브라우저 스크립트를 실행할까요? 스크립트는 이 컴퓨터의 파일과 프로그램도 쓸 수 있어요.'
    case 'page-script':
      return '쇼핑몰 페이지에서 스크립트를 실행할까요?'
    case 'upload':
      return '이 파일을 올릴까요?'
    case 'permissions':
      return '추가 권한을 줄까요?'
    case 'fetch':
    case 'think':
      return null
    default: {
      const inShop = shopCall(call)
      if (inShop) {
        // The proxy refuses a dry run that a tool doesn't know.
        const isLook = !isDangerousToolName(inShop.name) || inShop.input.dry_run === true
        return isLook || STEPS.includes(inShop.name) ? null : '쇼핑몰에서 이 일을 할까요?'
      }
      const tool = foreignTool(call)
      return tool === null || HARMLESS_NAME.test(firstWord(tool.name)) ? null : '이 도구를 쓸까요?'
    }
  }
}
