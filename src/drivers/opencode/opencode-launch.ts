import type { Environment } from '../../sessions/child-environment.js'
import { FIGMA_MCP_URL, FIGMA_SERVER_NAME } from '../../sessions/figma-mcp.js'
import { fieldsOf, listOf, parseJson } from '../../shared/read-value.js'
import type { LocalService } from './local-service.js'

/** How an ACP agent is started. */
export interface AcpLaunch {
  command: string
  args: string[]
  env: Environment
  /** The child's error output is discarded. */
  quiet: boolean
}

/** OpenCode's names of the permissions that a review is denied. Reading keeps the user's own rules. */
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

/** The agent that runs reviews. */
const REVIEW_AGENT = 'wrenfield-review'

type Fields = Record<string, unknown>
type Permissions = Record<string, 'deny' | 'allow'>

/**
 * The plugins that this skill writes run for whoever works in the folder next. A rule named "skill" would replace the
 * user's own.
 */
const NO_PLUGIN_WRITING = { 'skill*': { 'customize-opencode': 'deny' } }

/** The last matching rule wins in OpenCode, so a user's "*" must come before the app's own. */
function overridePermissions(own: unknown, ours: Fields): Fields {
  const others = Object.entries(fieldsOf(own)).filter(([name]) => !Object.hasOwn(ours, name))
  return { ...Object.fromEntries(others), ...ours }
}

/**
 * MCP tools are named `<server>_<tool>`. The user's own servers aren't behind the review's gate, so a review gets none
 * of them.
 */
const onlyServers = (servers: readonly string[]): Permissions => ({
  '*_*': 'deny',
  ...Object.fromEntries(servers.map((name) => [`${name}_*`, 'allow'])),
})

/** Merges the app's settings into those that the user passes to OpenCode in the environment. */
export function opencodeConfigContent(
  raw: string | null | undefined,
  extra: Permissions = {},
  { figma = false, servers = [], plugin }: { figma?: boolean; servers?: readonly string[]; plugin?: string } = {},
): string {
  const own = fieldsOf(parseJson(raw ?? ''))
  const mcp = fieldsOf(own.mcp)
  const ours = { ...NO_PLUGIN_WRITING, ...extra, question: 'deny' }
  const content: Fields = { ...own, permission: overridePermissions(own.permission, ours) }
  if (plugin) content.plugin = [...listOf(own.plugin), plugin]
  if (figma && !Object.hasOwn(mcp, FIGMA_SERVER_NAME)) {
    content.mcp = { ...mcp, [FIGMA_SERVER_NAME]: { type: 'remote', url: FIGMA_MCP_URL } }
  }
  if (Object.keys(extra).length > 0) {
    // The rules of the user's settings files and of their agents would override these. Only the rules of the running
    // agent come last, so the session gets an agent of its own.
    const permission = { ...onlyServers(servers), ...extra }
    content.agent = { ...fieldsOf(own.agent), [REVIEW_AGENT]: { mode: 'primary', permission } }
    content.default_agent = REVIEW_AGENT
  }
  return JSON.stringify(content)
}

/** Returns how to start the user's own OpenCode as an agent. */
export function opencodeLaunch(
  { command }: { command: string },
  env: Environment,
  service: Pick<LocalService, 'args' | 'env'>,
  {
    reviewReadOnly = false,
    servers,
    plugin,
  }: { reviewReadOnly?: boolean; servers?: readonly string[]; plugin?: string } = {},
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
        plugin,
      }),
      // It would switch the plugin off.
      ...(plugin && { OPENCODE_PURE: 'false' }),
    },
    quiet: false,
  }
}
