import { existsSync } from 'node:fs'
import { homedir as userHome } from 'node:os'
import { posix, win32 } from 'node:path'
import type { McpServerEntry } from '../shared/sessions.js'

/** `cli-missing`: the Zizad browser is installed, the command-line tool that serves it to agents is not. */
export type DavevStatus = 'connected' | 'cli-missing' | 'absent'

type Environment = Readonly<Record<string, string | undefined>>

interface ZizadSearchOptions {
  platform?: string
  homedir?: string
  env?: Environment
  exists?: (path: string) => boolean
}

/**
 * The install locations of Zizad. The search path doesn't help: an app that was already running doesn't see what an
 * installer adds to it.
 */
function zizadPaths(platform: string, homedir: string, { LOCALAPPDATA }: Environment) {
  if (platform !== 'win32') {
    const inHome = (...names: string[]) => posix.join(homedir, ...names)
    return {
      tools: [inHome('.local', 'bin', 'davev'), inHome('.davev', 'cli', 'Zizad CLI.app', 'Contents', 'MacOS', 'davev')],
      apps: [inHome('Library', 'Application Support', 'Zizad')],
    }
  }
  if (!LOCALAPPDATA) return { tools: [], apps: [] }
  const app = win32.join(LOCALAPPDATA, 'Zizad')
  return { tools: [win32.join(app, 'CLI', 'current', 'davev.exe')], apps: [app] }
}

function findZizad({
  platform = process.platform,
  homedir = userHome(),
  env = process.env,
  exists = existsSync,
}: ZizadSearchOptions) {
  const { tools, apps } = zizadPaths(platform, homedir, env)
  return { tool: tools.find((path) => exists(path)), hasApp: apps.some((path) => exists(path)) }
}

/** Checked at every call, so that a tool installed meanwhile is used by the next session. */
export function davevStatus(options: ZizadSearchOptions = {}): DavevStatus {
  const { tool, hasApp } = findZizad(options)
  return tool ? 'connected' : hasApp ? 'cli-missing' : 'absent'
}

export const davevCliMissing = (options: ZizadSearchOptions = {}) => davevStatus(options) === 'cli-missing'

/** The user's own logged-in browser as an MCP server for the agent. Zizad suggests this name. */
export function davevMcpServers(options: ZizadSearchOptions = {}): McpServerEntry[] {
  const { tool } = findZizad(options)
  return tool ? [{ name: 'davev', command: tool, args: ['mcp'], env: [] }] : []
}
