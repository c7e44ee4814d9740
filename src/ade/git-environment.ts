const KEPT = new Set(
  `PATH HOME USER LOGNAME SHELL TMPDIR TMP TEMP LANG LANGUAGE TERM COLORTERM
  USERPROFILE HOMEDRIVE HOMEPATH SYSTEMROOT SYSTEMDRIVE WINDIR COMSPEC PATHEXT APPDATA LOCALAPPDATA PROGRAMDATA
  PROGRAMFILES PROGRAMFILES(X86) COMMONPROGRAMFILES OS
  XDG_CONFIG_HOME XDG_DATA_HOME XDG_CACHE_HOME XDG_RUNTIME_DIR
  SSH_AUTH_SOCK SSH_AGENT_PID GIT_SSH GIT_SSH_COMMAND GIT_SSH_VARIANT GIT_SSL_CAINFO GIT_SSL_CAPATH`.split(/\s+/),
)
const PROXIES = new Set(['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'])

/**
 * The environment of git and its hooks. The user's credential helpers keep working, but no secret and no variable that
 * points git at another repository gets through, and a missing credential fails instead of waiting for input.
 */
export function buildGitEnvironment(parent: NodeJS.ProcessEnv = process.env, network = false): NodeJS.ProcessEnv {
  const isKept = (name: string) => KEPT.has(name) || name.startsWith('LC_') || (network && PROXIES.has(name))
  const kept = Object.entries(parent).filter(([name]) => isKept(name.toUpperCase()))
  return { ...Object.fromEntries(kept), GIT_TERMINAL_PROMPT: '0', GCM_INTERACTIVE: 'Never' }
}
