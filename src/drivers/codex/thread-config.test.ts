/*
 * Checks which source wins when the task's servers, further JSON settings and fixed values meet in
 * the settings of one thread. The cases share one input and override single fields of it. The
 * first compares the whole result, the others only the keys they are about.
 */
import { expect, it } from 'vitest'
import type { McpServerEntry } from '../../shared/sessions.js'
import { buildThreadConfig } from './thread-config.js'

/**
 * `taken` is also in `configured`, so it must drop out of both results. `screen` collides with a
 * server in `extra` and must replace it whole, while `more` stays.
 */
const mcpServers: McpServerEntry[] = [
  { name: 'taken', type: 'http', url: 'http://127.0.0.1/1', headers: [] },
  { name: 'screen', type: 'http', url: 'http://127.0.0.1/2', headers: [{ name: 'Authorization', value: 'Bearer x' }] },
  { name: 'wrenfield', type: 'http', url: 'http://127.0.0.1/3', headers: [] },
  { name: 'local', command: 'tool', args: ['--mcp'], env: [{ name: 'A', value: '1' }] },
]
const input = { cwd: '/shop', mcpServers, configured: new Set(['taken']), asksUser: true, reportsTools: false }
const extra = JSON.stringify({
  skills: { a: 1 },
  sandbox_mode: 'read-only',
  projects: { '/other': { trust_level: 'untrusted' } },
  mcp_servers: { screen: { url: 'old' }, more: { url: 'more' } },
})
/**
 * 24 × 60 × 60 seconds. Named like the setting, so that shorthand puts it into the expected
 * servers.
 */
const tool_timeout_sec = 86_400
const screen = { url: 'http://127.0.0.1/2', http_headers: { Authorization: 'Bearer x' }, tool_timeout_sec }
// It never waits for the user: Codex's own limit ends a silent one.
const wrenfield = { url: 'http://127.0.0.1/3', http_headers: {} }
const local = { command: 'tool', args: ['--mcp'], env: { A: '1' }, tool_timeout_sec }

it('lays the servers of the task over further settings, and trusts the folder', () => {
  expect(buildThreadConfig({ ...input, extra })).toEqual({
    usedMcpNames: ['screen', 'wrenfield', 'local'],
    config: {
      project_doc_max_bytes: 131_072,
      mcp_optional_startup_grace_ms: 5_000,
      skills: { a: 1 },
      sandbox_mode: 'read-only',
      tools: { update_plan: { enabled: true } },
      features: { default_mode_request_user_input: true, goals: false },
      projects: { '/other': { trust_level: 'untrusted' }, '/shop': { trust_level: 'trusted' } },
      mcp_servers: { screen, wrenfield, local, more: { url: 'more' } },
    },
  })
})

// A sandbox spreads a second `features` object over the first, so goals must be off in both.
it.each([undefined, 'read-only'])('switches goals off, whatever the settings say (sandbox: %s)', (sandbox) => {
  const { config } = buildThreadConfig({ ...input, sandbox, extra: '{"features":{"goals":true}}' })
  expect(config.features).toMatchObject({ goals: false })
})

// `extra` brings a `projects` table of its own, which must go too, not just the entry for `cwd`.
it('never trusts the folder of a review, whatever the settings say', () => {
  const { config } = buildThreadConfig({ ...input, extra, sandbox: 'read-only', asksUser: false })
  expect(config).not.toHaveProperty('projects')
})

it.each([undefined, '{broken', 'null', '[1]', '"text"'])('takes %s for no further settings', (text) => {
  const { config } = buildThreadConfig({ ...input, mcpServers: [], extra: text })
  const own = ['project_doc_max_bytes', 'mcp_optional_startup_grace_ms', 'tools', 'features', 'projects']
  // The order counts here: it follows the spreads in the builder. Without servers, `mcp_servers`
  // is absent rather than empty.
  expect(Object.keys(config)).toEqual(own)
})
