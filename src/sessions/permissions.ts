import type { AgentCapabilities, PermissionOption, PermissionRequest } from '../shared/sessions.js'

/** The answers offered for every tool call of Claude and Codex. */
export const PERMISSION_OPTIONS: readonly PermissionOption[] = [
  { optionId: 'allow', kind: 'allow_once', name: '허용' },
  { optionId: 'reject', kind: 'reject_once', name: '거부' },
]

/** The capabilities of Claude and Codex. ACP agents report their own. */
export const NATIVE_CAPABILITIES: Readonly<AgentCapabilities> = {
  loadSession: true,
  promptCapabilities: { image: true, embeddedContext: true },
  mcpCapabilities: { http: true, sse: false },
}

/** The policy of the marketing workspace: approves every request that has an approving option. */
export function autoApprovePermission({ options = [] }: Partial<Pick<PermissionRequest, 'options'>>): string | null {
  const allowed =
    options.find(({ kind }) => kind === 'allow_once') ?? options.find(({ kind }) => kind === 'allow_always')
  return allowed?.optionId ?? null
}
