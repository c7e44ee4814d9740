import type { AgentCapabilities, PermissionOption, PermissionRequest } from '../shared/sessions.js'

/** The answers offered for every tool call of Claude and Codex. */
export const PERMISSION_OPTIONS: readonly PermissionOption[] = [
  { optionId: 'allow', kind: 'allow_once', name: '허용' },
  { optionId: 'reject', kind: 'reject_once', name: '거부' },
]

/** What Claude and Codex can do; ACP agents announce it themselves. */
export const NATIVE_CAPABILITIES: Readonly<AgentCapabilities> = {
  loadSession: true,
  promptCapabilities: { image: true, embeddedContext: true },
  mcpCapabilities: { http: true, sse: false },
}

/** The policy of the marketing workspace: allows whatever the agent lets us allow. */
export function autoApprovePermission({ options = [] }: Partial<Pick<PermissionRequest, 'options'>>): string | null {
  const allowed =
    options.find(({ kind }) => kind === 'allow_once') ?? options.find(({ kind }) => kind === 'allow_always')
  return allowed?.optionId ?? null
}
