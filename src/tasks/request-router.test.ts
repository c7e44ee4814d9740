/*
 * Covers two parts of a running task: the router that leads a page's requests to the task owning
 * that page, and the activity that tracks a task's status and whether its user has seen it. The
 * router test sends requests from several pages through an in-process bridge, then disposes the
 * scopes one by one. The activity test drives a single activity through a long chain of steps,
 * each starting from the state the previous one left.
 */
import { expect, test } from 'vitest'
import { createInProcessBridge } from '../../test/support/in-process-bridge.js'
import { createTaskIpcRouter } from './request-router.js'
import { createTaskActivity } from './task-activity.js'

const noTask = { ok: false, error: '작업 화면에서 요청해 주세요.' }

test('each task answers its own pages only, whichever task is shown', async () => {
  const { bridge, open } = createInProcessBridge()
  const [one, other] = [{ name: '하나' }, { name: '둘' }]
  const [chatOfOne, chatOfOther, usage] = [open('chat'), open('chat'), open('usage')]
  // This page's sender belongs to the first task, yet its address is a foreign one. Ownership
  // alone must not get it an answer.
  const frameInOne = open('chat', { url: 'https://embedded.example/' })
  const owners = new Map([
    [chatOfOne.sender, one],
    [frameInOne.sender, one],
    [chatOfOther.sender, other],
  ])
  const router = createTaskIpcRouter(bridge, ({ sender }) => owners.get(sender))
  const heard: string[] = []
  const scopes = [one, other].map((task) => {
    const scope = router.scope(task)
    scope.handle('agent.steer', () => ({ outcome: 'failed', reason: task.name }))
    scope.handle('agent.send', () => ({ stopReason: task.name }))
    const listener = (_event: unknown, text: unknown) => heard.push(`${task.name} ${text}`)
    // Registered twice on purpose: `heard` below must still hold one entry per message.
    scope.on('agent.termInput', listener)
    scope.on('agent.termInput', listener)
    return scope
  })
  const ask = () => Promise.all([chatOfOne.agent.steer(''), chatOfOther.agent.steer('')])

  expect(await ask()).toMatchObject([{ reason: '하나' }, { reason: '둘' }])
  expect(await frameInOne.agent.steer('')).toEqual(noTask)
  // Without a task, that is the response, not the refusal of the operation.
  expect(await usage.agent.send('안녕')).toEqual(noTask)
  chatOfOne.agent.termInput('a')
  chatOfOther.agent.termInput('b')

  // `termInput` gives nothing to wait for, so another round of requests passes before `heard` is
  // checked.
  await ask()
  expect(heard).toEqual(['하나 a', '둘 b'])

  scopes[0]?.dispose()
  expect(await ask()).toMatchObject([noTask, { reason: '둘' }])
  scopes[1]?.dispose()
  // Disposing a scope again must do no harm.
  scopes[1]?.dispose()
  chatOfOther.agent.termInput('c')
  expect(await ask()).toEqual([noTask, noTask])
  expect(heard).toHaveLength(2)
})

test('the activity shows what a task does and what its user has not seen', () => {
  let visible = false
  let time = 0
  let changes = 0
  // `now` yields a new number at each call, so any update of the time would show in `updatedAt`.
  const activity = createTaskActivity({ isVisible: () => visible, onChange: () => changes++, now: () => ++time })
  const after = (step: () => void) => {
    const before = changes
    step()
    const { status, unseen } = activity.get()
    return `${status}${unseen ? ' unseen' : ''}${changes === before ? ' (no change)' : ''}`
  }
  // Looking away also calls `seen`, which must not clear the mark while the task is hidden.
  const look = (sees: boolean) => () => {
    visible = sees
    activity.seen()
  }
  const { starting, ready, begin, ask, answer, finish, fail, cancel, news } = activity

  // The order matters. With two questions open, answering `one` keeps the task waiting, and only
  // the answer to `two` lets it run again. A restart after `completed` returns to `completed` with
  // its mark, whereas one after `error` ends in `idle`. Once stopped, a late `fail` or
  // `finish(true)` changes no status.
  const steps: [() => void, string][] = [
    [ready, 'idle (no change)'],
    [starting, 'starting'],
    [ready, 'idle'],
    // A lost login leaves nothing to look at once it is back.
    [fail, 'error'],
    [starting, 'starting'],
    [ready, 'idle'],
    [begin, 'running'],
    [() => ask('one'), 'waiting unseen'],
    [() => ask('two'), 'waiting unseen'],
    [() => answer('one'), 'waiting unseen (no change)'],
    [look(false), 'waiting unseen (no change)'],
    [look(true), 'waiting'],
    [() => answer('two'), 'running'],
    [look(false), 'running (no change)'],
    [finish, 'completed unseen'],
    [starting, 'starting unseen'],
    [ready, 'completed unseen'],
    [begin, 'running'],
    [cancel, 'stopped'],
    [fail, 'stopped (no change)'],
    [() => finish(true), 'stopped'],
    [begin, 'running'],
    [() => finish(true), 'error unseen'],
    [cancel, 'stopped unseen'],
    [starting, 'starting unseen'],
    [fail, 'error unseen'],
    [look(true), 'error'],
    [news, 'error (no change)'],
    [look(false), 'error (no change)'],
    [news, 'error unseen'],
    [news, 'error unseen (no change)'],
  ]
  expect(steps.map(([step]) => after(step))).toEqual(steps.map(([, expected]) => expected))

  const { updatedAt } = activity.get()
  // Seeing the error clears the mark but keeps `updatedAt`: looking at a task is not activity.
  look(true)()
  expect(activity.get()).toEqual({ status: 'error', unseen: false, updatedAt })
})
