import { expect, it } from 'vitest'
import { buildSessionServers } from './session-servers.js'

const entry = (name: string) => ({
  name,
  type: 'http' as const,
  url: `http://127.0.0.1:1/${name}`,
  headers: [{ name: 'Authorization', value: `Bearer ${name}` }],
})
const product = entry('wrenfield')
const screen = entry('wrenfield-screen')
const names = ['wrenfield', 'wrenfield-screen']
const sdkScreen = {
  type: 'http',
  url: screen.url,
  headers: { Authorization: 'Bearer wrenfield-screen' },
  alwaysLoad: true,
}
const selected = { command: '/bin/selected' }

it.each([
  [
    { vendor: 'codex', screenEntry: screen },
    { mcpServers: [product, screen], usedMcpNames: names },
  ],
  [{ vendor: 'claude' }, { mcpServers: [product], usedMcpNames: ['wrenfield'] }],
  [
    {
      vendor: 'claude',
      screenEntry: screen,
      additionalClaudeServers: { selected, 'wrenfield-screen': { type: 'http' as const, url: 'http://elsewhere/' } },
    },
    {
      mcpServers: [product],
      sessionMeta: { claudeCode: { options: { mcpServers: { selected, 'wrenfield-screen': sdkScreen } } } },
      usedMcpNames: names,
    },
  ],
])('hands the screen server over in one place: %o', (options, expected) => {
  expect(buildSessionServers({ wrenfieldServers: [product], ...options })).toEqual(expected)
})
