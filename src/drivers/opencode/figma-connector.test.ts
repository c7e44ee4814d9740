/*
 * Checks the parsing of OpenCode's output on sample strings, and the connector against a shell
 * script that takes the place of the `opencode` command. The script's temporary folder is also its
 * working directory and `HOME`, so files that one call leaves there steer the next call.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it } from 'vitest'
import { createFigmaConnector, findLoginAddress, readListing } from './figma-connector.js'

const folders: string[] = []
afterEach(() => {
  // `splice(0)` empties the list as it hands the folders over, so no folder is removed twice.
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true })
})

/** A fake OpenCode. Its script gets the command's arguments. */
function connect(script: string) {
  const folder = mkdtempSync(join(tmpdir(), 'figma-'))
  folders.push(folder)
  const command = join(folder, 'opencode')
  writeFileSync(command, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  const env = { HOME: folder, PATH: process.env.PATH ?? '' }
  return { folder, connector: createFigmaConnector({ command, env }, folder) }
}

// Only the line that names the server counts: the 'connected' below a failed entry is ignored, and
// 'figma.com' in an address is no server name.
it.each([
  ['\u001b[32m●\u001b[0m ✓ figma \u001b[90mconnected', 'connected'],
  ['● ⚠ figma needs authentication', 'needs-auth'],
  ['● ✗ figma failed\n│  was connected', 'needs-auth'],
  ['figma connected, then failed', 'needs-auth'],
  ['● shop connected\n│ https://figma.com connected', null],
])('reads the list of servers: %j', (output, status) => {
  expect(readListing(output)).toBe(status)
})

// The second address has nothing after it, so it may be cut off. The last one belongs to the MCP
// server itself and is no page to sign in at.
it.each([
  ['Open https://www.figma.com/oauth?state=1\n', 'https://www.figma.com/oauth?state=1'],
  ['Open https://www.figma.com/oau', null],
  ['https://example.com/?to=figma.com https://figma.com.example.com/ ', null],
  ['Connecting to https://mcp.figma.com/mcp ...', null],
])('finds the address to sign in at: %j', (output, address) => {
  expect(findLoginAddress(output)).toBe(address)
})

// The script prints nothing, so the server isn't listed and the file decides: first it is missing,
// then it holds a token.
it('falls back to the logins that older versions keep in a file', async () => {
  const { folder, connector } = connect('exit 1')
  expect(await connector.status()).toBe('needs-auth')
  mkdirSync(join(folder, '.local/share/opencode'), { recursive: true })
  const file = join(folder, '.local/share/opencode/mcp-auth.json')
  writeFileSync(file, JSON.stringify({ figma: { tokens: { accessToken: 'x' } } }))
  expect(await connector.status()).toBe('connected')
})

// The first `mcp auth` fails and leaves `tried`; the second prints the address and leaves `done`,
// which turns the listing to connected.
it('signs in through the tool, again when its service was still starting', async () => {
  const { connector } = connect(`
if [ "$2" = list ]; then [ -f done ] && echo " figma connected" || echo " figma needs authentication"; exit; fi
if [ ! -f tried ]; then touch tried; echo "service not found"; exit 1; fi
echo "Open https://www.figma.com/oauth?state=1"; touch done`)
  const { authUrl, browserOpened, done } = await connector.startLogin()
  expect({ authUrl, browserOpened }).toEqual({ authUrl: 'https://www.figma.com/oauth?state=1', browserOpened: true })
  expect(await done).toBe(true)
  // Already connected now, so this resolves without another `mcp auth`.
  expect(await (await connector.startLogin()).done).toBe(true)
})

it('reports a login that ends before its page has an address', async () => {
  const { connector } = connect(`
if [ "$2" = list ]; then echo " figma needs authentication"; exit; fi
echo "Registration failed: HTTP 404"; exit 1`)
  await expect(connector.startLogin()).rejects.toThrow('Registration failed')
})

it('ends a login with the session', async () => {
  // `exec` turns the shell itself into the sleep, so ending the child ends the waiting login.
  const { connector } = connect(`
if [ "$2" = list ]; then echo " figma needs authentication"; exit; fi
echo "Open https://www.figma.com/oauth?state=1"; exec sleep 60`)
  const { done } = await connector.startLogin()
  connector.dispose()
  expect(await done).toBe(false)
})
