/*
 * Checks which forms the elicitation code accepts, which answers its validator lets through, and
 * when a request is agreed to with no user input.
 */
import { expect, test } from 'vitest'
import { autoApproveMcpElicitation, prepareForm } from './mcp-elicitation.js'

const choice = (value: string) => ({ const: value, title: value.toUpperCase() })
const FORM = {
  type: 'object',
  properties: {
    confirm: { type: 'boolean', default: null },
    count: { type: 'integer', minimum: 1, maximum: 3 },
    name: { type: 'string', minLength: 2, maxLength: 5 },
    tags: { type: 'array', minItems: 1, maxItems: 2, items: { anyOf: [choice('a'), choice('b')] } },
    day: { type: 'string', format: 'date' },
    legacy: { type: 'string', enum: ['x', 'y'], enumNames: ['X', 'Y'] },
  },
  required: ['confirm', 'count', 'name', 'tags'],
}

test('a form takes what its schema allows and nothing else', () => {
  const { validate } = prepareForm(FORM)
  // The name has two characters, exactly its `minLength`. `day` and `legacy` are left out because
  // they aren't required.
  const answer = { confirm: false, count: 2, name: '이름', tags: ['a'] }
  expect(validate(answer)).toBe(true)
  // Each fault spoils one thing in a valid answer: 4 exceeds the maximum of 3, and 2026-02-30 has
  // the right shape but is no real day.
  const faults = [
    { count: 4 },
    { count: 1.2 },
    { name: 'a' },
    { tags: [] },
    { tags: ['bad'] },
    { day: '2026-02-30' },
    { legacy: 'bad' },
    { extra: 1 },
  ]
  // The filter keeps the faults that were wrongly accepted, so a failure shows which ones.
  expect(faults.filter((fault) => validate({ ...answer, ...fault }))).toEqual([])
})

const form = (field: object) => ({ type: 'object', properties: { field } })
test.each([
  [{}, '지원하지 않는 확인 양식이에요.'],
  [form({ type: 'object' }), '지원하지 않는 입력 필드예요.'],
  [form({ type: 'string', oneOf: [{ const: 1, title: 'a' }] }), '잘못된 선택 항목이에요.'],
  [form({ type: 'array', items: { anyOf: [{ const: 'a' }] } }), '잘못된 선택 항목이에요.'],
  [form({ type: 'array', items: { type: 'string' } }), '지원하지 않는 목록 필드예요.'],
  [form({ type: 'string', format: 'unknown' }), '지원하지 않는 입력 형식이에요.'],
  [FORM, 'MCP 요청에 실제 입력값이 필요해 자동 승인할 수 없어요.'],
])('%j is not agreed to', (requestedSchema, message) => {
  // `FORM` itself is well formed. It fails because the empty answer lacks its four required
  // values.
  expect(() => autoApproveMcpElicitation({ requestedSchema })).toThrow(message)
})

test('a bare confirmation is agreed to, unless the turn has been stopped', () => {
  expect(autoApproveMcpElicitation({ requestedSchema: { type: 'object', properties: {} } })).toEqual({
    action: 'accept',
    content: {},
  })
  // The signal is looked at before the form, so the missing schema doesn't throw here.
  expect(autoApproveMcpElicitation({}, { signal: AbortSignal.abort() })).toEqual({ action: 'cancel', content: null })
})
