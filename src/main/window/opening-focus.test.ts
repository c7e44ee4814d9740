/*
 * Plays through the opening of a task with fake pages that share one record of where the keyboard
 * is. `begin` moves it to the title bar, a callback then changes the record as the user or a
 * quitting app would, and `end` decides whether the chat gets it.
 */
import { expect, test } from 'vitest'
import type { TaskRuntime } from '../../runtime/task-interfaces.js'
import { createOpeningFocus } from './opening-focus.js'

/** Opens a task; `meanwhile` happens before its message box is there. Returns where the keyboard was and is. */
function open(meanwhile: (window: { focused: string; active: string; closing: boolean }) => void) {
  const window = { focused: 'former chat', active: 'new', closing: false }
  const page = (name: string) => ({
    focus() {
      window.focused = name
    },
    isFocused() {
      // Makes the test fail if `end` asks a page for its focus while the app is closing.
      if (window.closing) throw new TypeError('Object has been destroyed')
      return window.focused === name
    },
    executeJavaScript: async () => {},
  })
  const task = {
    closed: false,
    webPages: () => [page('shop')],
    focusChat: page('chat').focus,
  } as unknown as TaskRuntime
  const openingFocus = createOpeningFocus({ pages: { titleBar: page('title bar'), rail: page('rail') } } as never, {
    // Read anew at each access, since `meanwhile` changes the window only after this object is
    // made.
    get activeRuntime() {
      return window.active === 'new' ? task : null
    },
    get closing() {
      return window.closing
    },
  })
  openingFocus.begin(task)
  const before = window.focused
  meanwhile(window)
  openingFocus.end(task)
  return [before, window.focused]
}

test('an opening task gets the keyboard once it has a message box, unless the user has gone elsewhere', () => {
  expect(open(() => {})).toEqual(['title bar', 'chat'])
  for (const place of ['rail', 'shop']) {
    expect(open((window) => Object.assign(window, { focused: place }))).toEqual(['title bar', place])
  }
  // With another task active, `end` leaves the keyboard where `begin` put it.
  expect(open((window) => Object.assign(window, { active: 'another' }))).toEqual(['title bar', 'title bar'])
  expect(open((window) => Object.assign(window, { closing: true }))).toEqual(['title bar', 'title bar'])
})
