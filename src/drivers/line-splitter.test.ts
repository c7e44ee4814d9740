/*
 * Feeds a splitter chunks that cut characters and lines apart.
 */
import { expect, it, vi } from 'vitest'
import { createLineSplitter } from './line-splitter.js'

it('leaves out a line beyond the limit and reads on', () => {
  const lines: string[] = []
  const tooLong = vi.fn()
  const read = createLineSplitter((line) => lines.push(line), tooLong, 6)
  // '가나' is exactly 6 bytes and passes; '123456789' and '1234567' are dropped.
  for (const piece of ['가', '나\n1234', '567', '89\nab\n', '1234567\ncd\ne']) read(Buffer.from(piece))
  expect(lines).toEqual(['가나', 'ab', 'cd'])
  expect(tooLong).toHaveBeenCalledTimes(2)
})
