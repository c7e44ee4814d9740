/*
 * Checks that the shop's servers are asked for a second time when the first answer came before the
 * sign-in.
 */
import { expect, test } from 'vitest'
import { openShopServers } from './shop-servers.js'

test('a member who signs in while the first session starts has the tools in it', async () => {
  let isSignedIn = false
  const server = { name: 'shop', url: 'http://127.0.0.1:1/', headers: [] }
  const shop = {
    link: { currentMcpServers: async () => (isSignedIn ? [server] : null) },
    identity: {
      // The list is asked for first and gives null; only then does this call sign the member in.
      async refreshIdentityBaseline() {
        isSignedIn = true
        return false
      },
    },
  }
  const task = { state: { get: () => ({ vendor: 'claude' }), set() {} }, notice() {}, sendToChat() {} }
  expect(await openShopServers(shop as never, task as never)).toEqual({ servers: [server], isUnreachable: false })
})
