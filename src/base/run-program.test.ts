/*
 * Runs real Node processes through `runProgram` and checks that every outcome, good or bad,
 * arrives as a result and not as a rejection.
 */
import { expect, test } from 'vitest'
import { type RunOptions, runProgram } from './run-program.js'

const FOR_EVER = 'setInterval(() => {}, 1000)'
const node = (script: string, options?: Partial<RunOptions>, ...values: string[]) =>
  runProgram(process.execPath, ['-e', script, ...values], { timeoutMs: 60_000, ...options })

test('returns the exit code and both streams, and passes arguments without a shell', async () => {
  const script = 'process.stdout.write(process.argv[1]); process.stderr.write("오류"); process.exitCode = 3'
  expect(await node(script, {}, '$HOME; *')).toEqual({ code: 3, stdout: '$HOME; *', stderr: '오류' })
}, 30_000)

// The null character makes the start itself throw, hence `start`. In the last row 100 bytes
// arrive, the first 4 are kept, and the endless program is ended.
test.each([
  ['missing', '', () => runProgram('no-such-program', [], { timeoutMs: 60_000 })],
  ['start', '', () => node('', {}, 'a\0b')],
  ['timeout', '', () => node(FOR_EVER, { timeoutMs: 20 })],
  ['aborted', '', () => node(FOR_EVER, { signal: AbortSignal.abort() })],
  ['output', 'xxxx', () => node(`console.log('x'.repeat(99)); ${FOR_EVER}`, { maxBytes: 4 })],
])(
  'reports the failure "%s"',
  async (reason, stdout, run) => expect(await run()).toMatchObject({ code: null, stdout, failure: { reason } }),
  30_000,
)
