/*
 * Sends one input to a fresh fake page per case and checks whether `watchPerson` takes it for mere
 * use or for writing. A navigation must then reset both answers.
 */
import { expect, test } from 'vitest'
import { FakePage } from '../../test/support/fake-shell.js'
import type { ShellWebContents } from '../shell/shell.js'
import { watchPerson } from './person-use.js'

/**
 * Without `more`, `control` and `meta` are undefined, which the watcher treats as not held.
 */
const key = (key: string, more = {}) => ['before-input-event', { type: 'keyDown', key, ...more }] as const

// With Ctrl or ⌘ held, another pattern decides: "c" alone would count as writing, but Ctrl+C gives
// 0 keys.
test.each([
  ['a click', ['before-mouse-event', { type: 'mouseDown' }] as const, { keys: 0, hasTyped: false }],
  ['scrolling', key('PageDown'), { keys: 0, hasTyped: false }],
  ['scrolling with the space bar', key(' '), { keys: 0, hasTyped: false }],
  ['a shortcut', key('c', { control: true }), { keys: 0, hasTyped: false }],
  ['pasting', key('v', { control: true }), { keys: 1, hasTyped: true }],
  ['pasting on a Mac, with a Korean keyboard', key('ㅍ', { meta: true }), { keys: 1, hasTyped: true }],
  ['deleting', key('Backspace'), { keys: 1, hasTyped: true }],
  ['deleting a word', key('Backspace', { control: true }), { keys: 1, hasTyped: true }],
  ["a text's menu", ['context-menu', { isEditable: false }] as const, { keys: 0, hasTyped: false }],
  ["a field's menu, which pastes", ['context-menu', { isEditable: true }] as const, { keys: 1, hasTyped: true }],
  ['a letter', key('ㅎ'), { keys: 1, hasTyped: true }],
  ['a letter of an input method', key('Process'), { keys: 1, hasTyped: true }],
])('%s', (_, [event, input], { keys, hasTyped }) => {
  const page = new FakePage()
  let pressed = 0
  // The callback also runs for a click, with false, which adds 0. So `keys: 0` means no writing,
  // not no call.
  const person = watchPerson(
    page as unknown as ShellWebContents,
    () => false,
    (isWriting) => (pressed += Number(isWriting)),
  )
  page.emit(event, {}, input)
  // Even scrolling puts the page in use, so the last value is true in every case.
  expect([pressed, person.hasTyped(), person.isInUse()]).toEqual([keys, hasTyped, true])
  page.emit('did-navigate')
  expect([person.hasTyped(), person.isInUse()]).toEqual([false, false])
})
