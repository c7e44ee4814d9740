/*
 * Checks how errors become short records and how the reporter limits them, using errors with
 * invented stacks.
 */
import { expect, test } from 'vitest'
import { createErrorReporter, type FailureRecord, failureData } from './failures.js'

/**
 * A real stack would name this test file and its lines.
 */
function failed(message: string, ...frames: string[]) {
  const error = new Error(message)
  error.stack = [`Error: ${message}`, ...frames.map((frame) => `    at ${frame}`)].join('\n')
  return error
}

test('a record names the place in the code, not the folder, and stays short', () => {
  // The `node:` frame is skipped and the next one gives the place, so the third is never reached.
  // The passed `error` loses to the message, which is cut to 200.
  const error = failed(
    'x'.repeat(500),
    'node:internal/process/task_queues:95:5',
    'async start (file:///home/minji/앱/dist/main/main.js:1234:17)',
    'run (/other.js:1:1)',
  )
  expect(failureData(error, { stage: 'browser-panel', first: true, error: 'replaced' })).toEqual({
    stage: 'browser-panel',
    first: true,
    error: 'x'.repeat(200),
    at: 'main.js:1234',
  })
  expect(failureData('plain text')).toEqual({ error: 'plain text', at: null })
})

test('each failure is reported once, and only so many', () => {
  const records: FailureRecord[] = []
  const report = createErrorReporter((_type, data) => records.push(data), 2)
  // The frames are equal, so only the message tells them apart. The repeated 'one' uses up none of
  // the limit of 2; 'three' exceeds it.
  const errors = ['one', 'one', 'two', 'three'].map((message) => failed(message, '/app/a.js:1:1'))
  expect(errors.map((error) => report('uncaughtException', error))).toEqual([true, false, true, false])
  expect(records.map(({ error }) => error)).toEqual(['one', 'two'])
})
