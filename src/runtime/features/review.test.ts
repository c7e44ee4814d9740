/*
 * Checks which servers a reviewer gets, depending on whose shop the page shows. The feature runs
 * with stubbed parts, and the injected createSession collects the options of each session that is
 * opened, so the whole path from the review's start to its session is covered.
 */
import { expect, test } from 'vitest'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { addReview } from './review.js'

test.each([
  [null, ['shop', 'screen']],
  [{ own: '새봄결', shown: '담솔리빙' }, ['shop']],
])('with %j on screen a reviewer has the servers %j', async (otherShop, expected) => {
  const started: AgentSessionOptions[] = []
  function createSession(options: AgentSessionOptions) {
    started.push(options)
    return { start: async () => {}, dispose() {} }
  }
  const parts = {
    task: { state: { get: () => ({}) }, features: () => ({ diagnostics: { isPrivate: () => true } }) },
    conversation: {},
    shop: { otherShop: () => otherShop },
    sessions: {},
    requests: { handle() {} },
    cleanUp: [],
  }
  // Leaves OpenCode as the one available vendor: its active key counts as a login, the Claude key
  // isn't enabled, and 'none' is a non-empty string, which counts as a Codex error.
  const accounts = {
    state: () => ({ claudeApiKey: {}, opencode: { activeId: 'key' } }),
    agentEnv: () => ({}),
    codex: { error: () => 'none' },
  }
  const review = addReview(
    { createSession } as never,
    parts as never,
    { reviewReadyVendors: [] } as never,
    accounts as never,
  )
  const server = (name: string) => ({ type: 'http' as const, name, url: 'http://127.0.0.1:9/', headers: [] })
  review.sessionPrepared({
    servers: [server('shop')],
    screenEntry: server('screen'),
    cwd: '/',
    vendor: 'opencode',
    isPrivate: true,
  })
  const { signal } = new AbortController()
  const start = { conversationId: 'a', reviewId: 'r', privateMode: true, cwd: '/', signal, onReviewer() {} }
  const session = await review.startReviewSession(start)
  session?.dispose()
  // The outer list also checks that exactly one session was started.
  expect(started.map(({ mcpServers }) => mcpServers?.map(({ name }) => name))).toEqual([expected])
})
