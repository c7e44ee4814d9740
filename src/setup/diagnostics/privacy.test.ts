import { expect, test } from 'vitest'
import { createDiagnosticsPrivacy, transcriptHasComputerContent } from './privacy.js'
import { replaceSecrets, sanitize } from './redaction.js'

const call = (toolCallId: unknown, more = {}) => ({ update: { sessionUpdate: 'tool_call', toolCallId, ...more } })
const change = (toolCallId: string) => ({
  update: { sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' },
})

test.each([
  ['a harmless call and its result', {}, [call('a'), change('a')], [true, true]],
  [
    'a computer call and its result',
    {},
    [call('a', { title: 'mcp__Wrenfield-Computer__x' }), change('a')],
    [false, false],
  ],
  ['a result whose call was never seen', {}, [change('a')], [false]],
  ['ids that are none', {}, [call(undefined), call('a b')], [false, false]],
  ['an input too long to search', {}, [call('a', { rawInput: { text: 'x'.repeat(16_385) } })], [false]],
  ['more calls than it can follow', { maxTrackedIds: 1 }, [call('a'), call('b'), change('a')], [true, false, false]],
  [
    'a private session',
    { privateSession: true },
    [{ sessionUpdate: 'agent_message_chunk' }, call('a')],
    [false, false],
  ],
])('what is recorded whole of %s', (_name, options, updates, whole) => {
  const { protectUpdate } = createDiagnosticsPrivacy(options)
  expect(updates.map((update) => protectUpdate(update) === update)).toEqual(whole)
})

test('a reduced update holds a known kind and status and nothing else', () => {
  const { protectUpdate } = createDiagnosticsPrivacy({ privateSession: true })
  expect([change('a'), { sessionUpdate: '비밀', status: '비밀' }, null].map(protectUpdate)).toEqual([
    { update: { sessionUpdate: 'tool_call_update', status: 'completed' } },
    { update: { sessionUpdate: 'other' } },
    { update: { sessionUpdate: 'unknown' } },
  ])
})

test('a transcript is kept back when it names the computer tools or is too large to tell', () => {
  const loop: unknown[] = []
  loop.push(loop)
  const transcripts = [
    [],
    [{ text: '안녕' }],
    [{ calls: [{ title: 'computer_type' }] }],
    loop,
    Array(50_001).fill(1),
    null,
  ]
  expect(transcripts.map(transcriptHasComputerContent)).toEqual([false, false, true, true, true, true])
})

test.each([
  ['authorization: Basic abc\nnext', 'Authorization: [REDACTED]\nnext'],
  ['Set-Cookie: a=b; c', 'Set-Cookie: [REDACTED]'],
  ['Bearer 12345678, Bearer 1234567', 'Bearer [REDACTED], Bearer 1234567'],
  [`ghp_${'a'.repeat(20)} github_pat_${'a'.repeat(20)}`, 'ghp_[REDACTED] github_pat_[REDACTED]'],
  ['sk-ant-12345678 oc_12345678 xoxb-12345678', 'sk-[REDACTED] oc_[REDACTED] xox-[REDACTED]'],
  ['t=eyJhbGci.eyJzdWIi.c2ln;', 't=[REDACTED_JWT];'],
  ['OPENAI_API_KEY = abc,next', 'OPENAI_API_KEY=[REDACTED],next'],
  ['DB_PASSWORD=hunter2\nmax_tokens: 9', 'DB_PASSWORD=[REDACTED]\nmax_tokens: 9'],
  ['{"clientSecret": "a b", "x": 1}', '{"clientSecret":[REDACTED], "x": 1}'],
  ['{\\"private-key\\":\\"a\\", token=b', '{\\"private-key\\":[REDACTED], token=[REDACTED]'],
])('replaces the secret in %j', (text, redacted) => expect(replaceSecrets(text)).toBe(redacted))

test('credentials go by their names, counters stay, and the home folder is shortened', () => {
  const value = {
    max_tokens: 9,
    ANTHROPIC_API_KEY: 1,
    inner: [{ 'refresh-token': {}, token: 'x', path: '/home/me/a' }],
  }
  expect(sanitize(value, '', '/home/me')).toEqual({
    max_tokens: 9,
    ANTHROPIC_API_KEY: '[REDACTED]',
    inner: [{ 'refresh-token': '[REDACTED]', token: '[REDACTED]', path: '~/a' }],
  })
})
