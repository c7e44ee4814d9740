import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Options } from '@anthropic-ai/claude-agent-sdk'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { buildAgentEnv, type Environment, proxyExemptions } from '../../sessions/child-environment.js'
import { findVendorBinary } from '../../sessions/executables/vendor-binary.js'
import { type SdkServer, valuesByName } from '../../sessions/session-servers.js'
import type { VendorBinary } from '../../shared/diagnosis.js'
import type { McpServerEntry } from '../../shared/sessions.js'
import { readConnectionSettings } from './connection-settings.js'

function toSdkServer(server: McpServerEntry | null | undefined): [string, SdkServer][] {
  if (!server?.name) return []
  if ('url' in server) {
    return [[server.name, { type: server.type, url: server.url, headers: valuesByName(server.headers) }]]
  }
  const { name, command, args = [], env } = server
  return command ? [[name, { type: 'stdio', command, args, env: valuesByName(env) }]] : []
}

/** Returns the session's MCP servers by name, in the SDK's form. `sessionMeta` has priority. */
export const buildClaudeMcpServers = ({
  mcpServers = [],
  sessionMeta,
}: Partial<Pick<AgentSessionOptions, 'mcpServers' | 'sessionMeta'>>): Record<string, SdkServer> => ({
  ...Object.fromEntries(mcpServers.flatMap(toSdkServer)),
  ...sessionMeta?.claudeCode.options.mcpServers,
})

/** Environment variables that adapt Claude Code to the app. */
const SWITCHES = {
  // Nothing may resume the agent after its turn has ended: the stop button wouldn't reach it.
  CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1',
  CLAUDE_CODE_DISABLE_CRON: '1',
  CLAUDE_CODE_DISABLE_WORKFLOWS: '1',
  // Uses the to-do tool that writes the whole list, which the chat shows as a plan.
  CLAUDE_CODE_ENABLE_TODO_TOOLS: '1',
  CLAUDE_CODE_ENABLE_TASKS: '0',
  // The first answer waits for the user's own tool servers: half a minute for one that hangs. The rest connect later.
  CLAUDE_CODE_MCP_STARTUP_WAIT_MS: '5000',
  // The folder of an earlier `cd` would be lost when the agent rests, without a word to its model.
  CLAUDE_BASH_MAINTAIN_PROJECT_WORKING_DIR: '1',
}
export const WITHOUT_MEMORY = { CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1' }
const DISABLED_TOOLS = [
  // They would resume the agent later, the last one in its maker's cloud.
  'Monitor',
  'ScheduleWakeup',
  'RemoteTrigger',
  // Claude Code's other sessions on this computer would act on a message without their user.
  'ListAgents',
  'SendMessage',
]
// What the first three leave behind acts later: a task in the maker's cloud, a hook for whoever works in the folder next, a
// plugin that loads on resume, even after "Not now". The last one reads the conversations of all folders.
const DISABLED_SKILLS = ['schedule', 'update-config', 'plugin-authoring', 'fewer-permission-prompts']
/** A review only reads. The user's own settings could let other tools run without asking. */
const REVIEW_TOOLS = ['Read', 'Glob', 'Grep', 'ToolSearch']

/** True if the user has connected Claude Code to the browser. The SDK doesn't check that. */
async function usesBrowser(env: Environment): Promise<boolean> {
  try {
    const folder = env.CLAUDE_CONFIG_DIR || env.HOME || homedir()
    const settings = JSON.parse(await readFile(join(folder, '.claude.json'), 'utf8'))
    return settings.claudeInChromeDefaultEnabled === true
  } catch {
    // Most users have no such file.
    return false
  }
}

/** The settings files may name proxies and exemptions of their own, which replace those of the environment. */
function exemptionsOverSettings(cwd: string, env: Environment): Environment {
  try {
    return proxyExemptions(readConnectionSettings(cwd, env).env)
  } catch {
    // Claude Code ignores a damaged file.
    return proxyExemptions(env)
  }
}

/** Returns Claude Code's environment and the executable to start in it. */
export async function chooseExecutable({ env = {} }: Pick<AgentSessionOptions, 'env'>) {
  const childEnv = buildAgentEnv('claude', env)
  const executable = await findVendorBinary('claude', { env: { ...process.env, ...env }, checkEnv: childEnv })
  return { env: childEnv, executable }
}

/** The options of a session's query. Model and effort are set once it runs. */
export async function buildQueryOptions(
  { cwd, strictMcp = false, memoryFolder, isForShop }: Partial<AgentSessionOptions> & { cwd: string },
  { env, executable }: { env: Environment; executable: VendorBinary },
): Promise<Options> {
  return {
    cwd,
    systemPrompt: { type: 'preset', preset: 'claude_code' },
    settingSources: ['user', 'project', 'local'],
    includePartialMessages: true,
    // In plan mode, Claude Code would otherwise have a model of its own approve tools, and never ask the app. The
    // user's and the project's hooks are shell commands, which a review must not run.
    settings: {
      disableAutoMode: 'disable',
      // Not as `permissionMode`, which would end the plan mode of a resumed conversation.
      permissions: { defaultMode: 'default' },
      env: exemptionsOverSettings(cwd, env),
      crossSessionInbound: 'refuse',
      skillOverrides: Object.fromEntries(DISABLED_SKILLS.map((name) => [name, 'off' as const])),
      // They are for developers: one would replace the chat's own charts, and one reads all members' conversations.
      // `false` could replace the user's own choice.
      ...(isForShop && { disableBundledSkills: true }),
      // Its tidying-up reads the folder's other conversations.
      ...(memoryFolder && { autoMemoryDirectory: memoryFolder, autoDreamEnabled: false }),
      ...(strictMcp && { disableAllHooks: true }),
    },
    // The user's own Claude Code may not support the other way.
    settingsDelivery: 'argv',
    strictMcpConfig: strictMcp,
    // A review is no conversation of the user's own.
    persistSession: !strictMcp,
    disallowedTools: DISABLED_TOOLS,
    // The SDK passes exactly this to the child, without its own environment.
    env: { ...env, ...SWITCHES, ...((strictMcp || memoryFolder === null) && WITHOUT_MEMORY) },
    ...(strictMcp ? { tools: REVIEW_TOOLS } : (await usesBrowser(env)) && { extraArgs: { chrome: null } }),
    ...(executable.ok && { pathToClaudeCodeExecutable: executable.command }),
  }
}
