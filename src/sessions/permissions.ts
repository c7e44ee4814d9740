import type { AgentCapabilities, PermissionOption, PermissionRequest } from '../shared/sessions.js'

/** The answers offered for every tool call of Claude and Codex. */
export const PERMISSION_OPTIONS: readonly PermissionOption[] = [
  { optionId: 'allow', kind: 'allow_once', name: '허용' },
  { optionId: 'reject', kind: 'reject_once', name: '거부' },
]

/** Sent to the agent in place of a refused tool's result. */
export const TOOL_REFUSED = '사용자가 이 도구 실행을 허용하지 않았어요.'

/** The capabilities of Claude and Codex. ACP agents report their own. */
export const NATIVE_CAPABILITIES: Readonly<AgentCapabilities> = {
  loadSession: true,
  promptCapabilities: { image: true, embeddedContext: true },
  mcpCapabilities: { http: true, sse: false },
}

/** Returns the offered option with this answer, if possible for one call only; null when there is none. */
export function chooseOption(options: readonly PermissionOption[], answer: 'allow' | 'reject'): string | null {
  const optionOf = (kind: PermissionOption['kind']) => options.find((option) => option.kind === kind)
  return (optionOf(`${answer}_once`) ?? optionOf(`${answer}_always`))?.optionId ?? null
}

/** The policy of the marketing workspace: approves every request that has an approving option. */
export const autoApprovePermission = ({ options = [] }: Partial<Pick<PermissionRequest, 'options'>>): string | null =>
  chooseOption(options, 'allow')
