/*
 * Feeds a subagent tracker with reports and compares the lines that its callback writes to told.
 * setUp makes a fresh tracker and list for each test, while activity and call build the two kinds
 * of item. The cases cover names and models, repeated or late reports, restarts, and the limit on
 * how many subagents are tracked.
 */
import { expect, it } from 'vitest'
import type { SubagentItem } from './protocol.js'
import { createSubagentTracker } from './subagents.js'

function setUp() {
  const told: string[] = []
  const tracker = createSubagentTracker((update) => {
    if (update.sessionUpdate !== 'subagent_activity') return
    const { id, name, status, model = '-', restarted } = update.subagent
    told.push(`${id} ${name} ${status} ${model}${restarted ? ' again' : ''}`)
  })
  const report = (item: SubagentItem, time?: number, turnId = 'turn', late = false) =>
    tracker.report(item, { time, turnId, late })
  return { ...tracker, told, report }
}
const activity = (kind: string, id = 'a', more: object = {}): SubagentItem => ({
  type: 'subAgentActivity',
  kind,
  agentThreadId: id,
  ...more,
})
/**
 * The default id is shared, so two calls without an id of their own look like the same call.
 */
const call = (tool: string, states: Record<string, string>, id = 'call', model?: string): SubagentItem => ({
  type: 'collabAgentToolCall',
  id,
  tool,
  model,
  receiverThreadIds: Object.keys(states),
  agentsStates: Object.fromEntries(Object.entries(states).map(([key, status]) => [key, { status }])),
})

it('names each subagent, and believes only what is said of its own model and state', () => {
  const { told, report } = setUp()
  const spawned = call('spawnAgent', { a: 'running', b: 'pendingInit', c: 'unheard of' }, 'call', 'm')
  report(spawned)
  report(spawned)
  // The name comes from the end of the path: /root/review_check gives review_check. Until a path
  // is known, the id serves as the name.
  report(activity('started', 'a', { agentPath: '/root/review_check' }))
  // A different model on a later report changes nothing; the m from the spawn stays.
  report(activity('completed', 'a', { model: 'other' }))
  report(activity('interacted', 'a'))
  report(call('wait', { a: 'completed', b: 'errored' }, 'call', 'other'))
  report(activity('dreamed', 'd'))
  expect(told).toEqual([
    'a a running m',
    'b b running m',
    'a review_check running m',
    'a review_check completed m',
    'b b failed m',
  ])
})

it('lets a finished subagent run again only for a new request', () => {
  const { told, report } = setUp()
  report(activity('started'), 10)
  report(activity('completed'), 30)
  // Older than the end at 30, so it is ignored. The start at 35 is newer but is no new request,
  // and is ignored too.
  report(activity('started'), 20)
  report(activity('started'), 35)
  report(call('resumeAgent', { a: 'running' }), 40)
  report(activity('completed'), 50)
  // Repeats the call id used at 40, so it doesn't count as a new request and tells nothing.
  report(call('resumeAgent', { a: 'running' }), 60)
  expect(told).toEqual(['a a running -', 'a a completed -', 'a a running - again', 'a a completed -'])
})

it('takes the end of a subagent after its turn, and nothing else', () => {
  const { told, report, turnCompleted, conversationEnded } = setUp()
  for (const id of ['a', 'b', 'c']) report(activity('started', id))
  report(activity('completed', 'a'), 1, 'turn', true)
  turnCompleted('turn')
  report(activity('completed', 'a'), 1, 'turn', true)
  report(activity('completed', 'b'), 1, 'another turn', true)
  report(activity('started', 'd'), 1, 'turn', true)
  conversationEnded('c', 'failed')
  conversationEnded('unknown', 'completed')
  // The first three lines are the starts. The end of a was reported twice but is told once, and
  // the end of b names another turn and is ignored.
  expect(told.slice(3)).toEqual(['a a completed -', 'c c failed -'])
})

it('makes room for a new subagent only where one has finished', () => {
  const { told, report } = setUp()
  // Fills the tracker: these hundred starts are told, the next one is dropped, and the end of 5
  // frees a place for new.
  for (let index = 0; index < 100; index++) report(activity('started', `${index}`))
  report(activity('started', 'too many'))
  report(activity('completed', '5'))
  report(activity('started', 'new'))
  expect(told.slice(100)).toEqual(['5 5 completed -', 'new new running -'])
})
