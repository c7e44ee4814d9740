import type { LocalService } from './local-service.js'

/**
 * One of OpenCode's permission rules. `permission` is a tool's name, with wildcards. The last matching rule applies.
 */
export interface Rule {
  permission: string
  pattern: string
  action: 'allow' | 'ask' | 'deny'
}

const REQUEST_MS = 10_000
const NOT_TAKEN = 'OpenCode가 권한 규칙을 받지 않았어요.'

/** What a review may use beside its MCP servers. OpenCode redirects a call of an unknown tool to "invalid". */
const REVIEW_PERMISSIONS = ['read', 'glob', 'grep', 'list', 'todowrite', 'invalid', 'external_directory']

function fits(wildcard: string, name: string) {
  const source = wildcard
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.')
  return new RegExp(`^${source}$`).test(name)
}

/** Returns the rules that match these tools, each narrowed to one of them. */
const rulesFor = (names: readonly string[], own: readonly Rule[]): Rule[] =>
  names.flatMap((name) =>
    own.filter(({ permission }) => fits(permission, name)).map((rule) => ({ ...rule, permission: name })),
  )

/** Commands and edits that would run without asking go to the session's policy. What the user denies stays denied. */
export const askingRules = (own: readonly Rule[]): Rule[] =>
  rulesFor(['bash', 'edit'], own).map((rule) => (rule.action === 'allow' ? { ...rule, action: 'ask' } : rule))

/** The user's custom tools can have any name and do anything, so everything but reading is denied. */
export const reviewRules = (own: readonly Rule[], servers: readonly string[]): Rule[] => [
  { permission: '*', pattern: '*', action: 'deny' },
  ...rulesFor(REVIEW_PERMISSIONS, own),
  ...servers.map((name): Rule => ({ permission: `${name}_*`, pattern: '*', action: 'allow' })),
]

/**
 * Gives a session rules that are derived from those of its agent. A launch setting can't do that: it would replace the
 * rules in the user's own files, which only the running program knows. Subagents inherit only the denials.
 */
export async function setSessionRules(
  service: Pick<LocalService, 'request'>,
  { sessionId, cwd, agentName }: { sessionId: string; cwd: string; agentName: string | null | undefined },
  derive: (own: Rule[]) => Rule[],
) {
  const inFolder = `?directory=${encodeURIComponent(cwd)}`
  const limit = AbortSignal.timeout(REQUEST_MS)
  const agents = await service.request<{ name: string; permission?: Rule[] }[]>(`/agent${inFolder}`, NOT_TAKEN, limit)
  const own = agents.find(({ name }) => name === agentName)?.permission
  if (!Array.isArray(own)) throw new Error(NOT_TAKEN)
  const path = `/session/${encodeURIComponent(sessionId)}${inFolder}`
  const change = { method: 'PATCH', body: { permission: derive(own) } } as const
  const session = await service.request<{ permission?: Rule[] }>(path, NOT_TAKEN, limit, change)
  // Older versions ignore the field.
  if (!session.permission?.length) throw new Error(NOT_TAKEN)
}
