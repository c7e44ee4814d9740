import { homedir as userHome } from 'node:os'

export type Environment = Record<string, string>
type ParentEnvironment = Readonly<Record<string, string | undefined>>

/** Lets the shell's own executable run scripts. Agents start some with it; without this each would open a window. */
const RUN_AS_SCRIPT = 'ELECTRON_RUN_AS_NODE'

/**
 * What leaks in from whoever launched the app: variables of an outer agent session, and keys of the user's shell. An
 * agent gets the keys that the app chose, and no others.
 */
const LEAKED = /^(CLAUDE(?!_CONFIG_DIR$)|ANTHROPIC_|AI_AGENT|BAGGAGE|SENTRY_|WRENFIELD_MCP_TOKEN$)|_API_KEY$/

/** The user's own Codex settings, which must not mix into the app's profile. */
const PERSONAL_CODEX = ['CODEX_CONFIG', 'CODEX_PATH', 'DEFAULT_AUTH_REQUEST', 'MODEL_PROVIDER']

/** The environment of an agent that a driver talks to. */
export function buildAgentEnv(
  vendor: string,
  extraEnv: ParentEnvironment = {},
  environment: ParentEnvironment = process.env,
  homedir = userHome(),
  platform: string = process.platform,
): Environment {
  // Windows ignores the case of variable names, so another spelling is the same variable.
  const nameOf = (name: string) => (platform === 'win32' ? name.toUpperCase() : name)
  const inherited = Object.entries(environment).filter(([name]) => !LEAKED.test(nameOf(name)))
  const merged: ParentEnvironment = { ...Object.fromEntries(inherited), ...extraEnv, [RUN_AS_SCRIPT]: '1' }

  const profile = vendor === 'codex' && (extraEnv.WRENFIELD_CODEX_HOME || environment.WRENFIELD_CODEX_HOME)
  const isPersonal = (name: string) =>
    profile &&
    (PERSONAL_CODEX.includes(nameOf(name)) || nameOf(name) === 'CODEX_HOME') &&
    !Object.hasOwn(extraEnv, name)
  const kept = Object.entries(merged).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !isPersonal(entry[0]),
  )
  const env = Object.fromEntries(kept)
  if (profile) env.CODEX_HOME = profile
  return withBinPath(env, homedir, platform)
}

/** The environment of a direct call of a vendor's tool: version, login, settings. */
export function buildCliEnv(...values: Parameters<typeof buildAgentEnv>): Environment {
  const env = buildAgentEnv(...values)
  // Meant for agents that a driver talks to.
  for (const name of [RUN_AS_SCRIPT, 'DISABLE_MCP_CONFIG_FILTERING', 'CLAUDE_CODE_EXECUTABLE']) delete env[name]
  return env
}

/**
 * Adds the folders where tools are installed. An app opened from the Dock gets the system folders only, and a tool that
 * is a script would not find its runtime there.
 */
export function withBinPath(env: Environment, homedir = userHome(), platform: string = process.platform): Environment {
  if (platform === 'win32') return env
  const folders = [
    // An empty entry would make the current folder a place to look for programs.
    ...(env.PATH ?? '').split(':').filter(Boolean),
    `${homedir}/.local/bin`,
    `${homedir}/.homebrew/bin`,
    `${homedir}/.bun/bin`,
    '/opt/homebrew/bin',
    '/usr/local/bin',
    '/usr/bin',
    '/bin',
    '/usr/sbin',
    '/sbin',
  ]
  return { ...env, PATH: [...new Set(folders)].join(':') }
}
