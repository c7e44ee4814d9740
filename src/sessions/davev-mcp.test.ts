/*
 * Davev detection runs here against an injected platform, home folder and list of existing paths,
 * so the real disk isn't read. Status and MCP entry are checked from the same input, because both
 * derive from one search: a command is expected only with `connected`, and it's the first tool
 * path that exists.
 */
import { expect, it } from 'vitest'
import { davevMcpServers, davevStatus } from './davev-mcp.js'

const LINK = '/Users/u/.local/bin/davev'
const INSIDE = '/Users/u/.davev/cli/Zizad CLI.app/Contents/MacOS/davev'
const MAC_APP = '/Users/u/Library/Application Support/Zizad'
const TOOL = 'C:\\Local\\Zizad\\CLI\\current\\davev.exe'

it.each([
  ['darwin', [LINK, INSIDE, MAC_APP], 'connected', LINK],
  ['darwin', [INSIDE], 'connected', INSIDE],
  ['darwin', [MAC_APP], 'cli-missing', undefined],
  ['darwin', [], 'absent', undefined],
  ['win32', [TOOL, 'C:\\Local\\Zizad'], 'connected', TOOL],
  ['win32', ['C:\\Local\\Zizad'], 'cli-missing', undefined],
])('finds what Zizad has installed: %s %j', (platform, paths, status, command) => {
  const surroundings = {
    platform,
    homedir: '/Users/u',
    env: { LOCALAPPDATA: 'C:\\Local' },
    exists: (path: string) => paths.includes(path),
  }
  expect(davevStatus(surroundings)).toBe(status)
  expect(davevMcpServers(surroundings)).toEqual(command ? [{ name: 'davev', command, args: ['mcp'], env: [] }] : [])
})

it('finds nothing on Windows without the folder of local programs', () => {
  // Every path exists here, yet without LOCALAPPDATA there are no paths to try.
  expect(davevStatus({ platform: 'win32', env: {}, exists: () => true })).toBe('absent')
})
