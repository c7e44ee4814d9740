/*
 * Replays a turn, written as a string of letters, into an answer log and checks what the next
 * request to the model is told: go on, or a reason to stop.
 */
import { expect, it } from 'vitest'
import { createAnswerLog, IN_VAIN, MAY_BE_DONE, TOO_LONG } from './answer-log.js'

/** Each letter is a message: an Answer with a call, a Summary, one that is Refused or ends for an unknown reason. */
function follow(messages: string, mayChange = false) {
  const log = createAnswerLog()
  const about = { sessionID: 'main', mode: 'build', time: {} }
  Array.from(messages).forEach((kind, index) => {
    const id = String(index)
    log.note({ ...about, id, summary: kind === 'S' })
    if (kind === 'A') log.noteCall('main', mayChange)
    // 'R' is in neither case, so its finish stays undefined, which the log counts as an unknown
    // end.
    log.note({ ...about, id, summary: kind === 'S', finish: { A: 'tool-calls', S: 'stop' }[kind] })
  })
  return {
    log,
    /** OpenCode begins another message, and is about to request it. */
    next(summary = false) {
      log.note({ ...about, id: 'next', summary })
      return log.request('main', 'build')
    },
  }
}

// Only the five messages before the new one count. In 'AARSRSRS' they are S, R, S, R, S, none with
// a call; in 'ASASASASASAS' two answers with calls are among them.
it.each([
  ['a long turn with a summary now and then', 'AASAAASAAASAAASAAASA', undefined],
  ['a request that fits only after a summary', 'RS', undefined],
  ['a memory that each answer fills', 'ASASASASASAS', undefined],
  ['a memory without room for a request', 'AARSRSRS', IN_VAIN],
  ['answers without a known end', 'AARRRRR', IN_VAIN],
])('ends a turn when its model no longer gets on: %s', (_, messages, refusal) => {
  expect(follow(messages).next()).toBe(refusal)
})

it('lets no answer be requested again that has changed something', () => {
  expect(follow('A').log.request('main', 'build')).toBe(undefined)
  expect(follow('A', true).log.request('main', 'title')).toBe(undefined)
  expect(follow('A', true).log.request('main', 'build')).toBe(MAY_BE_DONE)
  expect(follow('A', true).next()).toBe(undefined)
  expect(follow('A', true).next(true)).toBe(undefined)
  // 'R' has no finish and 'A' changed something.
  expect(follow('AR', true).next(true)).toBe(TOO_LONG)
})
