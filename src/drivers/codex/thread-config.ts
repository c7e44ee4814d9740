import { valuesByName } from '../../sessions/session-servers.js'
import { fieldsOf, parseJson } from '../../shared/read-value.js'
import type { McpServerEntry } from '../../shared/sessions.js'
import { SHOP_SERVER } from '../../shared/transcript/tool-titles.js'

type Fields = Record<string, unknown>

/**
 * By default, Codex gives up a tool after five minutes. Some of the app's wait for the user, who may be away longer. The
 * shop's never do.
 */
const TOOL_SECONDS = 24 * 60 * 60

/** Converts one of the task's MCP servers to the form of Codex's settings. */
export function toCodexMcpConfig(entry: McpServerEntry): Fields {
  const limits = entry.name === SHOP_SERVER ? {} : { tool_timeout_sec: TOOL_SECONDS }
  if ('url' in entry) return { url: entry.url, http_headers: valuesByName(entry.headers), ...limits }
  return { command: entry.command, args: entry.args ?? [], env: valuesByName(entry.env), ...limits }
}

/** Adds a setting unless the table already has it. */
const withDefault = (table: unknown, name: string, value: unknown) => ({
  [name]: value,
  ...fieldsOf(table),
})

/**
 * By default, Codex silently cuts a folder's instructions off at 32 KiB; those of the marketing workspace are longer.
 */
const INSTRUCTION_BYTES = 128 * 1024

/** With a goal, Codex starts further turns by itself, which the stop button wouldn't reach. */
const NO_GOALS = { goals: false }
/** The sandbox restricts none of these: subagents, and the account's own apps. */
const REVIEW_SWITCHES = {
  agents: { enabled: false },
  features: { ...NO_GOALS, multi_agent: false, apps: false, plugins: false, image_generation: false },
}

/** What these write or install reaches every member and shop: it belongs to Codex's home folder. */
const NO_NEW_SKILLS = { config: ['skill-creator', 'skill-installer'].map((name) => ({ name, enabled: false })) }

/** By itself, Codex asks only before tools that call themselves destructive. */
const ASK_FOR_ALL = { default_tools_approval_mode: 'prompt' }
/** What is typed into a shell that still runs goes past every approval. */
const NO_TYPING = { unified_exec_tty: false }

/**
 * Returns the settings of one thread. They are saved in no file and end with the thread. A session with a sandbox of
 * its own, as reviews have, never trusts its folder.
 */
export function buildThreadConfig({
  cwd,
  sandbox,
  approvalPolicy,
  mcpServers,
  configured,
  extra: extraText,
  asksUser,
  reportsTools,
  isForShop,
}: {
  cwd: string
  sandbox?: string
  approvalPolicy?: string
  mcpServers: readonly McpServerEntry[]
  /** Server names that the user's own settings already use. */
  configured: ReadonlySet<string>
  /** More settings as JSON, from `CODEX_CONFIG`. */
  extra?: string
  asksUser: boolean
  /** Each tool call is put to the session's policy. */
  reportsTools: boolean
  isForShop?: boolean
}): { config: Fields; usedMcpNames: string[] } {
  const { projects, ...extra } = fieldsOf(parseJson(extraText ?? ''))
  const servers = new Map(
    mcpServers.flatMap((entry) =>
      entry.name && !configured.has(entry.name)
        ? [[entry.name, { ...toCodexMcpConfig(entry), ...(reportsTools && ASK_FOR_ALL) }] as const]
        : [],
    ),
  )
  const trusted = { ...fieldsOf(projects), [cwd]: { trust_level: 'trusted' } }
  const config = {
    project_doc_max_bytes: INSTRUCTION_BYTES,
    // By default, Codex answers without the tools of a server that takes over a second to start. The first answer waits
    // that long for each server, also for one that never starts.
    mcp_optional_startup_grace_ms: 5_000,
    ...extra,
    // Codex disables both by default in an ordinary turn: the to-do list, and questions to the user.
    tools: withDefault(extra.tools, 'update_plan', { enabled: true }),
    features: {
      ...(asksUser && { default_mode_request_user_input: true }),
      ...fieldsOf(extra.features),
      ...(approvalPolicy === 'untrusted' && NO_TYPING),
      ...NO_GOALS,
    },
    // Services that are connected to the user's ChatGPT account.
    ...(reportsTools && { apps: withDefault(extra.apps, '_default', ASK_FOR_ALL) }),
    ...(isForShop && { skills: NO_NEW_SKILLS }),
    ...(sandbox ? REVIEW_SWITCHES : { projects: trusted }),
    ...(servers.size > 0 && {
      mcp_servers: { ...fieldsOf(extra.mcp_servers), ...Object.fromEntries(servers) },
    }),
  }
  return { config, usedMcpNames: [...servers.keys()] }
}
