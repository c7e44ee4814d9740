import { expect, test } from 'vitest'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { addReview } from './review.js'

/** The sessions that a review with OpenCode starts. */
async function reviewersWith({ otherShop = null as object | null, models = {} }) {
  const started: AgentSessionOptions[] = []
  function createSession(options: AgentSessionOptions) {
    started.push(options)
    return { start: async () => {}, dispose() {} }
  }
  const parts = {
    task: { state: { get: () => ({ models }) }, features: () => ({ diagnostics: { isPrivate: () => true } }) },
    conversation: {},
    shop: { otherShop: () => otherShop },
    sessions: {},
    requests: { handle() {} },
    cleanUp: [],
  }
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
  return started
}

test.each([
  [null, ['shop', 'screen']],
  [{ own: '새봄결', shown: '담솔리빙' }, ['shop']],
])('with %j on screen a reviewer has the servers %j', async (otherShop, expected) => {
  const started = await reviewersWith({ otherShop })
  expect(started.map(({ mcpServers }) => mcpServers?.map(({ name }) => name))).toEqual([expected])
})

test.each([
  ['opencode-go/a', 'opencode-go/b'],
  // Another one may cost the user much more.
  ['ollama/own', 'ollama/own'],
])('what %s has done is reviewed by %s', async (current, model) => {
  const options = [{ value: current }, { value: 'opencode-go/b' }]
  const [reviewer] = await reviewersWith({ models: { opencode: { current, options } } })
  expect(reviewer?.options).toEqual({ model })
})
