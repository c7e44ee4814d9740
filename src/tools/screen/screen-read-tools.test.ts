/*
 * Checks that the default byte limit cuts a long answer between characters and that the note
 * counts exactly what was left out.
 */
import { expect, it } from 'vitest'
import { buildDataTools } from './screen-read-tools.js'

it('cuts a long Korean answer itself, before an agent would cut its middle', async () => {
  // One byte plus 30,000 three-byte characters: 32,768 bytes hold 10,922 of them, so the note must
  // report 19,078.
  const body = `a${'한'.repeat(30_000)}`
  const entry = { id: 'd1', method: 'GET', path: '/api/notes', body, bytes: 90_001, truncated: false }
  const [tool] = buildDataTools({ get: () => entry as never, indexLines: () => [] }, () => '/')
  const read = async (values: object) => {
    const { content } = await tool!.handler({ item: '1', ...values }, { signal: new AbortController().signal })
    return JSON.stringify(content)
  }
  const text = await read({})
  expect(Buffer.byteLength(text)).toBeLessThan(40_000)
  const [, shown, left] = /(한+)\\n…\((\d+)자 더 있어요/.exec(text)!
  expect(shown!.length + Number(left)).toBe(30_000)
  expect(await read({ max_bytes: 100_000 })).toContain(body)
})
