/*
 * Pins down what a key press in the composer leads to when the agent is idle, busy, or busy and
 * asking.
 */
import { expect, it } from 'vitest'
import { type ComposerAction, composerAction } from './composer-action.js'

const key = (more: Partial<KeyboardEvent> = {}) => ({
  key: 'Enter',
  isComposing: false,
  keyCode: 13,
  shiftKey: false,
  metaKey: false,
  ctrlKey: false,
  ...more,
})

// The row with keyCode 229 keeps the key 'Enter' and isComposing false, so the keyCode alone must
// stop it from sending.
it.each<[string, Partial<KeyboardEvent>, idle: ComposerAction, busy: ComposerAction, asking: ComposerAction]>([
  ['Enter', {}, 'send', 'steer', 'answer'],
  ['Cmd+Enter', { metaKey: true }, 'send', 'queue', 'queue'],
  ['Ctrl+Enter', { ctrlKey: true }, 'send', 'queue', 'queue'],
  ['Shift+Enter', { shiftKey: true }, 'newline', 'newline', 'newline'],
  ['the Enter that ends a syllable', { isComposing: true }, 'none', 'none', 'none'],
  ['the same one as some input methods send it', { keyCode: 229 }, 'none', 'none', 'none'],
  ['a letter', { key: 'a' }, 'none', 'none', 'none'],
])('%s', (_, event, idle, busy, asking) => {
  const pressed = key(event)
  // Without a second argument the state counts as idle. Asking is tested together with busy, where
  // it turns a plain Enter from 'steer' into 'answer'.
  expect([
    composerAction(pressed),
    composerAction(pressed, { busy: true }),
    composerAction(pressed, { busy: true, asking: true }),
  ]).toEqual([idle, busy, asking])
})
