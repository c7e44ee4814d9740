import { expect, it, vi } from 'vitest'
import { createSubagentActivity } from './subagent-activity.js'

const report = (id: unknown, status: string, more: object = {}) => ({
  sessionUpdate: 'subagent_activity',
  subagent: { id, status, ...more },
})

it('follows each agent from its first report to its end', () => {
  const onChange = vi.fn()
  const activity = createSubagentActivity({ onChange })
  const steps: [object, string | undefined, boolean][] = [
    [report('a', 'running', { name: '검색', model: 'sonnet', vendor: 'codex' }), 'claude', true],
    [report('b', 'running'), 'invented', true],
    [report('a', 'completed', { detail: '끝' }), undefined, true],
    [report('a', 'running'), 'claude', false],
    [report('a', 'paused', { restarted: true }), 'claude', false],
    [report('a', 'failed'), undefined, true],
    [report('a', 'running', { restarted: true }), undefined, true],
  ]
  expect(steps.map(([update, vendor]) => activity.update(update, { vendor }))).toEqual(
    steps.map(([, , taken]) => taken),
  )
  activity.list()[0]!.name = '바뀐 이름'
  expect(activity.list()).toEqual([
    { id: 'a', name: '검색', status: 'running', vendor: 'claude', model: 'sonnet', detail: '끝' },
    { id: 'b', name: '하위 에이전트', status: 'running' },
  ])
  activity.stopRunning()
  activity.stopRunning()
  expect(activity.list().map(({ status }) => status)).toEqual(['stopped', 'stopped'])
  expect(onChange).toHaveBeenCalledTimes(6)
})

it('makes room by dropping the oldest that has finished, never one at work', () => {
  const activity = createSubagentActivity({ limit: 2 })
  activity.update(report('a', 'running'))
  activity.update(report('b', 'paused'))
  expect(activity.update(report('c', 'running'))).toBe(false)
  activity.update(report('a', 'completed'))
  expect(activity.update(report('c', 'running'))).toBe(true)
  expect(activity.list().map(({ id }) => id)).toEqual(['b', 'c'])
})

it('takes names and ids for what they are: outside input', () => {
  const activity = createSubagentActivity()
  const ids = ['', 'x'.repeat(129), 'a\nb', ' a', 'a ', 7]
  expect(ids.filter((id) => activity.update(report(id, 'running')))).toEqual([])
  const others = [null, report('a', 'invented'), { sessionUpdate: 'tool_call' }, { sessionUpdate: 'subagent_activity' }]
  expect(others.filter((update) => activity.update(update))).toEqual([])
  activity.update(report('a', 'running', { name: `줄\n${'이'.repeat(200)}`, detail: 'd'.repeat(500), model: '\t' }))
  expect(activity.list()).toEqual([
    { id: 'a', name: `줄 ${'이'.repeat(118)}`, status: 'running', detail: 'd'.repeat(300) },
  ])
})
