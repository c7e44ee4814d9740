import type { Environment } from '../../sessions/child-environment.js'
import { FIGMA_MCP_URL, FIGMA_SERVER_NAME } from '../../sessions/figma-mcp.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { LocalService } from './local-service.js'

/** How an ACP agent is started. */
export interface AcpLaunch {
  command: string
  args: string[]
  env: Environment
  /** The child's error output is thrown away. */
  quiet: boolean
}

/** What a review must not do, in OpenCode's words. Reading keeps the user's own rules. */
export const REVIEW_DENIED_PERMISSIONS = [
  'bash',
  'edit',
  'webfetch',
  'websearch',
  'task',
  'external_directory',
  'skill',
  'lsp',
  'execute',
  'browser',
] as const

/** The agent that reviews run as. */
const REVIEW_AGENT = 'wrenfield-review'

type Fields = Record<string, unknown>
type Permissions = Record<string, 'deny' | 'allow'>

function parse(raw: string | null | undefined): Fields {
  try {
    return fieldsOf(JSON.parse(raw ?? ''))
  } catch {
    return {}
  }
}

/** Rules that come last win in OpenCode, so a user's "*" must stay before the app's own. */
function overrule(own: unknown, ours: Permissions): Fields {
  const others = Object.entries(fieldsOf(own)).filter(([name]) => !Object.hasOwn(ours, name))
  return { ...Object.fromEntries(others), ...ours }
}

/** MCP tools are named `<server>_<tool>`. The user's own servers stand behind no gate, so a review gets none of them. */
const onlyServers = (servers: readonly string[]): Permissions => ({
  '*_*': 'deny',
  ...Object.fromEntries(servers.map((name) => [`${name}_*`, 'allow'])),
})

/** Lays the app's settings over those that the user hands to OpenCode in its environment. */
export function opencodeConfigContent(
  raw: string | null | undefined,
  extra: Permissions = {},
  { figma = false, servers = [] }: { figma?: boolean; servers?: readonly string[] } = {},
): string {
  const own = parse(raw)
  const mcp = fieldsOf(own.mcp)
  const content: Fields = { ...own, permission: overrule(own.permission, { ...extra, question: 'deny' }) }
  if (figma && !Object.hasOwn(mcp, FIGMA_SERVER_NAME)) {
    content.mcp = { ...mcp, [FIGMA_SERVER_NAME]: { type: 'remote', url: FIGMA_MCP_URL } }
  }
  if (Object.keys(extra).length > 0) {
    // The rules of the user's settings files and of their agents would still come after these. Nothing comes after the
    // rules of the agent at work, so the session gets one of its own.
    const permission = { ...onlyServers(servers), ...extra }
    content.agent = { ...fieldsOf(own.agent), [REVIEW_AGENT]: { mode: 'primary', permission } }
    content.default_agent = REVIEW_AGENT
  }
  return JSON.stringify(content)
}

/** How the user's own OpenCode is started as an agent. */
export function opencodeLaunch(
  { command }: { command: string },
  env: Environment,
  service: Pick<LocalService, 'args' | 'env'>,
  { reviewReadOnly = false, servers }: { reviewReadOnly?: boolean; servers?: readonly string[] } = {},
): AcpLaunch {
  const denied = reviewReadOnly ? REVIEW_DENIED_PERMISSIONS.map((name) => [name, 'deny'] as const) : []
  return {
    command,
    args: service.args,
    env: {
      ...env,
      ...service.env,
      OPENCODE_DISABLE_AUTOUPDATE: '1',
      OPENCODE_CONFIG_CONTENT: opencodeConfigContent(env.OPENCODE_CONFIG_CONTENT, Object.fromEntries(denied), {
        figma: !reviewReadOnly,
        servers,
      }),
    },
    quiet: false,
  }
}
