/*
 * Checks when the title bar takes over the typing for an opening task, and when it gives it back.
 * The fakes write focus changes and sent events into one list, so an expectation covers their
 * order too, and splice(0) empties the list between steps. The second test ends the typing while
 * the app quits.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import type { TaskRuntime } from '../../runtime/task-interfaces.js'
import { createTypeAhead } from './type-ahead.js'

test('what is typed after a click into the chat of a stored task is kept until that can take it', async () => {
  const events: unknown[] = []
  const chatPage = new EventEmitter()
  let chatIsReady = () => {}
  const task = {
    id: 'stored',
    closed: false,
    chatPage,
    chatReady: new Promise<void>((resolve) => {
      chatIsReady = resolve
    }),
    webPages: () => [],
    focusChat: () => void events.push('chat has the focus'),
  } as unknown as TaskRuntime
  const page = (name: string) => ({ focus: () => void events.push(`${name} has the focus`), isFocused: () => false })
  const typeAhead = createTypeAhead(
    {
      bridge: { on() {}, send: (_page: unknown, name: string, data: object) => void events.push([name, data]) },
    } as never,
    { pages: { titleBar: page('title bar'), rail: page('rail') } } as never,
    { runtimeById: () => task, activeRuntime: task, closing: false },
  )
  typeAhead.beginOnFocus(task)
  expect(events).toEqual([])
  chatPage.emit('focus')
  expect(events.splice(0)).toEqual(['title bar has the focus', ['agent.onTypeAhead', { taskId: 'stored' }]])
  chatIsReady()
  // beginOnFocus has registered on this promise first, so its ready flag is set before the test
  // goes on.
  await task.chatReady
  typeAhead.end(task)
  expect(events.splice(0)).toEqual(['chat has the focus', ['agent.onTypeAhead', { taskId: null }]])
  // The end has reset the task id to null, so the ready flag alone keeps this focus from beginning
  // again.
  chatPage.emit('focus')
  expect(events).toEqual([])
})

test('a task that is still opening while the app quits touches no closed page', () => {
  const titleBar = { focus() {} }
  const rail = {
    isFocused() {
      // The end has to return before it asks the rail for its focus, or this error reaches the
      // test.
      throw new TypeError('Object has been destroyed')
    },
  }
  const tasks = { runtimeById: () => undefined, activeRuntime: null, closing: false }
  const typeAhead = createTypeAhead(
    { bridge: { on() {}, send() {} } } as never,
    { pages: { titleBar, rail } } as never,
    tasks,
  )
  const task = { id: 'new' } as TaskRuntime
  typeAhead.begin(task)
  tasks.closing = true
  expect(() => typeAhead.end(task)).not.toThrow()
})
