/*
 * Runs the connector against a fake query whose server list is one mutable array. Adding a server
 * or reconnecting changes that array, and the connector sees the change at its next status read.
 * The tests follow a login from the choice of server to the end of its `done` promise, which gives
 * true on a connection and false when the login is replaced or the session closes.
 */
import { expect, it, vi } from 'vitest'
import { FigmaLoginRefusal } from '../../sessions/figma-mcp.js'
import { createFigmaConnector } from './figma-connector.js'
import type { ClaudeQuery } from './sdk.js'

interface Server {
  name: string
  status: string
  config?: { type: 'http'; url: string }
}

function setUp(servers: Server[], login: { authUrl?: string; callbackExpected?: boolean } = {}) {
  const query = {
    mcpServerStatus: vi.fn(async () => servers),
    setMcpServers: vi.fn(async (added: Record<string, { type: 'http'; url: string }>) => {
      // An added server starts without a login, so `startLogin` picks it as its target.
      for (const [name, config] of Object.entries(added)) servers.push({ name, status: 'needs-auth', config })
    }),
    mcpAuthenticate: vi.fn(async () => login),
    reconnectMcpServer: vi.fn(async () => {
      servers[0]!.status = 'connected'
    }),
  }
  let current: typeof query | null = query
  // A pause of 5 ms replaces the default of 2 seconds, so several checks fit into a test.
  const figma = createFigmaConnector(() => current as unknown as ClaudeQuery | null, { checkEveryMs: 5 })
  return {
    query,
    figma,
    close() {
      // From here on the connector sees a closed session, so a later `startLogin` is refused
      // before it reaches the mocks.
      current = null
      figma.dispose()
    },
  }
}

it('leaves the connector of the account alone, and adds a server where there is none', async () => {
  const account = setUp([{ name: 'claude.ai Figma', status: 'connected' }])
  account.figma.attach(0)
  expect(await account.figma.status()).toBe('connected')
  expect(account.query.setMcpServers).not.toHaveBeenCalled()

  const none = setUp([{ name: 'shop', status: 'connected' }], { authUrl: 'https://figma.example/login' })
  // With a settle time of 0, the server is added after a single look at the list.
  none.figma.attach(0)
  expect(await none.figma.status()).toBe('needs-auth')
  expect(none.query.setMcpServers.mock.calls).toEqual([[{ figma: { type: 'http', url: 'https://mcp.figma.com/mcp' } }]])
  const { authUrl, done } = await none.figma.startLogin()
  expect(none.query.mcpAuthenticate).toHaveBeenCalledWith('figma')
  expect(authUrl).toBe('https://figma.example/login')
  none.close()
  expect(await done).toBe(false)
})

it('connects again when the login tells Claude nothing', async () => {
  const { figma, query } = setUp([{ name: 'Figma', status: 'needs-auth' }], { callbackExpected: false })
  const { done } = await figma.startLogin()
  expect(await done).toBe(true)
  // One read comes from `startLogin` itself. The others are checks while waiting, since a
  // reconnect happens only on every third tick.
  expect(query.mcpServerStatus.mock.calls.length).toBeGreaterThan(3)
  expect(query.reconnectMcpServer.mock.calls).toEqual([['Figma']])
})

it('lets the newest login win, and says when there can be none', async () => {
  const { figma, close } = setUp([{ name: 'figma', status: 'needs-auth' }])
  const first = await figma.startLogin()
  const second = await figma.startLogin()
  expect(await first.done).toBe(false)
  close()
  expect(await second.done).toBe(false)
  await expect(figma.startLogin()).rejects.toThrow('이 Claude 버전은 앱에서 피그마 로그인을 지원하지 않아요.')

  const refused = setUp([])
  // The call succeeds but the list stays empty, so `startLogin` finds no target even after trying
  // to add one.
  refused.query.setMcpServers.mockImplementation(async () => {})
  await expect(refused.figma.startLogin()).rejects.toThrow(new FigmaLoginRefusal('피그마 서버를 붙이지 못했어요.'))
})
