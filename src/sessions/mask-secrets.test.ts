import { expect, it } from 'vitest'
import { createMaskedLog, maskSecrets } from './mask-secrets.js'

const anthropic = `sk-ant-${'api03-Made_Up'.repeat(3)}`
const openRouter = `sk-or-${'v1-0123456789abcdef'}`

it.each([
  ['GET /mcp Authorization: Bearer aa.bb.cc status 401', 'GET /mcp Authorization: Bearer *** status 401'],
  ['authorization: bearer one\nBearer\n two\nend', 'authorization: bearer ***\nBearer ***\nend'],
  [`key=${anthropic}, other ${openRouter}.`, 'key=sk-ant-***, other sk-or-***.'],
  ['key sk-proj-0123456789abcdefghij refused', 'key sk-*** refused'],
  ['token aB3dE5gH7jK9mN1pQ3sT5vW7yZ9bC1dE3 refused', 'token *** refused'],
  [
    'open /Users/kim/shop-2024/src/components/very-long-component-name-of-2024/index.ts',
    'open /Users/kim/shop-2024/src/components/very-long-component-name-of-2024/index.ts',
  ],
  [null, ''],
  [Object.create(null), ''],
])('masks what looks like a key: %s', (text, masked) => {
  expect(maskSecrets(text)).toBe(masked)
})

it('finds a key wherever its text is cut, and writes every line', () => {
  const bytes = Buffer.from(`시작 ${anthropic} 뒤\nAuthorization: Bearer\n made-up.token 끝\n열쇠 chosen-key`)
  for (let cut = 1; cut < bytes.length; cut++) {
    const written: string[] = []
    const log = createMaskedLog((text) => written.push(text), ['chosen-key'])
    log.push(bytes.subarray(0, cut))
    log.push(bytes.subarray(cut))
    log.end()
    expect(written.join('\n')).toBe('시작 sk-ant-*** 뒤\nAuthorization: Bearer *** 끝\n열쇠 ***')
  }
})

it('leaves out a line that never ends, with the key in it', () => {
  const written: string[] = []
  const log = createMaskedLog((text) => written.push(text))
  for (let piece = 0; piece < 100; piece++) log.push('x'.repeat(1_000))
  log.push(`${anthropic}\nnext line\n`)
  expect(written).toEqual(['(long line left out)\nnext line'])
})
