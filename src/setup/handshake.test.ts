/*
 * Runs the handshake against a scripted agent whose start succeeds, hangs or rejects, and checks
 * the reported code and the cleanup in each case.
 */
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createScriptedAgent } from '../../test/support/scripted-agent.js'
import { testHandshake } from './handshake.js'

test.each([
  [() => {}, 'ok'],
  [() => new Promise(() => {}), 'handshake_timeout'],
  [() => Promise.reject(new Error('Please run /login')), 'login_required'],
])('leaves neither session nor folder behind: %#', async (start, code) => {
  const { createSession, sessions } = createScriptedAgent({ start })
  // Only the start that never settles needs the limit of 20 ms.
  const result = await testHandshake('claude', {
    createSession,
    ...(code === 'handshake_timeout' && { timeoutMs: 20 }),
  })
  expect(result).toMatchObject({ ok: code === 'ok', code })
  expect(sessions.map(({ disposed, opts }) => [disposed, existsSync(opts.cwd)])).toEqual([[true, false]])
})
