import { homedir as userHome } from 'node:os'

export type Environment = Record<string, string>
type ParentEnvironment = Readonly<Record<string, string | undefined>>

/**
 * Makes the shell's own executable run scripts. Some agents start it for that; without this variable each start would
 * open a window.
 */
const RUN_AS_SCRIPT = 'ELECTRON_RUN_AS_NODE'

/**
 * Variables inherited from the process that launched the app: those of an outer agent session, and keys that the app
 * chooses itself. Other keys pass, because a model provider or tool server in the user's own settings may need them.
 */
const LEAKED =
  /^(CLAUDE(?!_CONFIG_DIR$)|ANTHROPIC_|AI_AGENT|BAGGAGE|SENTRY_|WRENFIELD_MCP_TOKEN$|(OPENCODE|OPENCODE_ZEN|OPENROUTER)_API_KEY$)/

/** The user's own Codex settings, which must not mix with the app's profile. */
const PERSONAL_CODEX = ['CODEX_CONFIG', 'CODEX_PATH', 'DEFAULT_AUTH_REQUEST', 'MODEL_PROVIDER']

const LOOPBACK = ['localhost', '127.0.0.1', '::1']

/** Returns the environment of an agent that a driver starts. */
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
  return withBinPath({ ...env, ...proxyExemptions(env) }, homedir, platform)
}

/**
 * Returns the variables that keep an agent's calls to the app's own tool servers away from the user's proxy. It can't
 * reach this computer, and would read the servers' secrets.
 */
export function proxyExemptions(env: Environment): Environment {
  const names = Object.keys(env).filter((name) => name.toUpperCase() === 'NO_PROXY')
  const exempt = (hosts = '') =>
    // Some programs know the asterisk, which exempts all hosts, only when it stands alone.
    hosts.trim() === '*' ? hosts : [...new Set([...hosts.split(','), ...LOOPBACK])].filter(Boolean).join(',')
  return Object.fromEntries((names.length ? names : ['NO_PROXY']).map((name) => [name, exempt(env[name])]))
}

/** Returns the environment for running a vendor's tool directly: version, login, settings. */
export function buildCliEnv(...values: Parameters<typeof buildAgentEnv>): Environment {
  const env = buildAgentEnv(...values)
  // Only for agents that a driver starts.
  for (const name of [RUN_AS_SCRIPT, 'DISABLE_MCP_CONFIG_FILTERING', 'CLAUDE_CODE_EXECUTABLE']) delete env[name]
  return env
}

/**
 * Adds the folders where tools are installed. An app opened from the Dock gets only the system folders, and a tool that
 * is a script would not find its runtime there.
 */
export function withBinPath(env: Environment, homedir = userHome(), platform: string = process.platform): Environment {
  if (platform === 'win32') return env
  const folders = [
    // An empty entry would add the current folder to the search path.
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
