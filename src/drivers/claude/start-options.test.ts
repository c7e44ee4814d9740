/*
 * These tests check how a session's settings become the SDK's query options: the list of tool
 * servers, the environment, the limits of a review and the proxy exemptions. The option tests work
 * on real files in a temporary home folder, which they fill step by step, so the order of the
 * writes and calls matters.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { McpServerEntry } from '../../shared/sessions.js'
import { buildClaudeMcpServers, buildQueryOptions } from './start-options.js'

/**
 * Passed as `HOME`, so that the settings lookups find this folder and not that of whoever runs the
 * tests.
 */
const home = mkdtempSync(join(tmpdir(), 'claude-home-'))
afterAll(() => rmSync(home, { recursive: true, force: true }))

it('puts the servers of a session in the form of the SDK', () => {
  const url = 'http://127.0.0.1:1/mcp'
  const screen = { type: 'http' as const, url, headers: { Authorization: 'Bearer x' }, alwaysLoad: true }
  const servers = buildClaudeMcpServers({
    mcpServers: [
      { name: 'wrenfield', type: 'http', url, headers: [] },
      { name: 'wrenfield-screen', type: 'http', url, headers: [] },
      { name: 'notes', command: 'notes', args: ['-v'], env: [{ name: 'A', value: '1' }] },
      null as unknown as McpServerEntry,
      { name: '', type: 'http', url, headers: [] },
    ],
    sessionMeta: { claudeCode: { options: { mcpServers: { 'wrenfield-screen': screen } } } },
  })
  // The null entry and the one with an empty name are dropped. `wrenfield-screen` is in both
  // sources, and the entry of `sessionMeta` replaces the other one whole, headers included.
  expect(servers).toEqual({
    wrenfield: { type: 'http', url, headers: {} },
    'wrenfield-screen': screen,
    notes: { type: 'stdio', command: 'notes', args: ['-v'], env: { A: '1' } },
  })
})

it('passes on the connection to the browser, but lets a review only read', async () => {
  const program = {
    env: { HOME: home, PATH: '/bin' },
    executable: { ok: true, command: '/bin/claude', args: [], source: 'cli', label: '', version: null } as never,
  }
  const options = (strictMcp = false) => buildQueryOptions({ cwd: '/shop', strictMcp }, program)
  expect(await options()).toMatchObject({
    cwd: '/shop',
    env: { PATH: '/bin', CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1' },
    pathToClaudeCodeExecutable: '/bin/claude',
    strictMcpConfig: false,
  })
  // This must run before the next line writes the file: without it, the browser counts as not
  // connected.
  expect(await options()).not.toHaveProperty('extraArgs')
  writeFileSync(join(home, '.claude.json'), '{"claudeInChromeDefaultEnabled":true}')
  expect(await options()).toMatchObject({ extraArgs: { chrome: null } })
  const review = await options(true)
  expect(review).toMatchObject({ strictMcpConfig: true, tools: ['Read', 'Glob', 'Grep', 'ToolSearch'] })
  // The file still says true here, so it is the strict mode alone that removes the browser.
  expect(review).not.toHaveProperty('extraArgs')
})

it("exempts this computer from a proxy in the user's own settings", async () => {
  mkdirSync(join(home, '.claude'))
  writeFileSync(join(home, '.claude/settings.json'), '{"env":{"no_proxy":"bank.example"}}')
  const program = { env: { HOME: home }, executable: { ok: false, checkedPaths: [], skipped: [] } } as const
  const { settings } = await buildQueryOptions({ cwd: '/shop' }, program as never)
  // The user's own exemption stays in front, and the local addresses are appended to it.
  expect(settings).toMatchObject({ env: { no_proxy: 'bank.example,localhost,127.0.0.1,::1' } })
})
