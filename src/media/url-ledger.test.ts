/*
 * Checks which addresses get into the ledger and which are recognised there. Most tests fill a
 * ledger through `remember` and then ask `has` or `size`; the one for tools sends a series of
 * updates through `createToolReader` instead.
 */
import { expect, it } from 'vitest'
import type { AgentUpdate } from '../shared/sessions.js'
import { createToolReader, createUrlLedger } from './url-ledger.js'

it('allows exactly the addresses that were added', () => {
  const ledger = createUrlLedger()
  const signed = 'https://cdn.example.com/쿠폰.png?token=aB1'
  // A record is searched as JSON text, and the blank after the address ends it.
  ledger.remember({ output: `${signed} 이미지를 만들었어요`, done: true })
  ledger.remember('배너는 https://img.example.com/b.png, 영상은 (http://img.example.com/v.mp4)에 있어요.')
  ledger.remember('끝은 https://img.example.com/end?!...')

  // A fragment, outer blanks, the case of scheme and host, and the default port make no
  // difference. The case of the query does, as `ab1` below shows.
  const known = [signed, `${signed}#1`, ' https://img.example.com/b.png', 'HTTP://IMG.example.com:80/v.mp4']
  expect(known.filter((address) => !ledger.has(address))).toEqual([])
  expect(ledger.has('https://img.example.com/end')).toBe(true)
  const changed = [`${signed}x`, `${signed}&q=1`, signed.replace('cdn', 'evil'), signed.replace('aB1', 'ab1')]
  expect(changed.filter(ledger.has)).toEqual([])
})

it('takes what a tool brought back, never what the agent wrote', () => {
  const ledger = createUrlLedger()
  const read = createToolReader(ledger)
  const text = (words: string) => ({ type: 'text' as const, text: words })
  const call = (toolCallId: string, rawInput: unknown, kind = 'other'): AgentUpdate => ({
    sessionUpdate: 'tool_call',
    toolCallId,
    title: 'https://made.up/title',
    kind,
    status: 'in_progress',
    rawInput,
    locations: [{ path: 'https://made.up/location' }],
  })
  const result = (toolCallId: string, words: string, rawOutput: unknown = null): AgentUpdate => ({
    sessionUpdate: 'tool_call_update',
    toolCallId,
    status: 'completed',
    content: [{ type: 'content', content: text(words) }],
    rawOutput,
  })
  // The first result repeats this address whole and, as `cut`, without its last three characters.
  // Both occur in the call's input, so neither is added.
  const own = 'https://made.up/a.png?d=secret'
  const updates: AgentUpdate[] = [
    call('1', { url: own }),
    result('1', `${own} https://shop.example/a.png`, { cut: own.slice(0, -3), url: 'https://shop.example/b.png' }),
    call('2', { prompt: '그림을 찾아 줘' }, 'think'),
    result('2', 'https://made.up/by-subagent.png'),
    call('3', { subagent_type: 'general' }),
    result('3', 'https://made.up/by-subagent.png'),
    { sessionUpdate: 'agent_message_chunk', content: text('https://made.up/answer') },
    // Another session may number its calls alike.
    call('1', {}),
    result('1', 'https://shop.example/c.png'),
  ]
  // The order matters: a result is judged by what was stored when its call was read. Call 2 is
  // marked by its kind and call 3 by `subagent_type`, and their results carry neither.
  for (const update of updates) read({ update })
  expect(['a', 'b', 'c'].filter((name) => !ledger.has(`https://shop.example/${name}.png`))).toEqual([])
  // Three addresses were expected, so a higher count would mean that one of the `made.up` ones got
  // in.
  expect(ledger.size).toBe(3)
})

it('drops the least recently added address', () => {
  const ledger = createUrlLedger(3)
  // Adding `1` again moves it to the end, which leaves 2, 3, 1. Then `4` exceeds the limit of
  // three and pushes out `2`.
  for (const name of ['1', '2', '3', '1', '4']) ledger.remember(`https://example.com/${name}`)
  expect(['1', '2', '3', '4'].filter((name) => ledger.has(`https://example.com/${name}`))).toEqual(['1', '3', '4'])
})

it('passes over what holds no address', () => {
  const ledger = createUrlLedger()
  const circle: Record<string, unknown> = { url: 'https://example.com' }
  circle.self = circle
  // The circular record can't be turned into JSON and counts as empty text, although it holds an
  // address.
  for (const value of [null, undefined, 0, '', circle, () => {}, 'https://', 'ftp://example.com/a'])
    ledger.remember(value)
  expect(ledger.allow('javascript:alert(1)')).toBeNull()
  expect(ledger.allow('file:///etc/passwd')).toBeNull()
  expect(ledger.size).toBe(0)
})

it('reads a huge result in time that grows with its length', () => {
  const ledger = createUrlLedger()
  const started = performance.now()
  // The `x` keeps the dots from being the end of the address, and each `http` starts like an
  // address without becoming one. A search that started over at every dot would take quadratic
  // time.
  ledger.remember(`https://example.com/${'.'.repeat(300_000)}x ${'http'.repeat(100_000)}`)
  expect(performance.now() - started).toBeLessThan(2_000)
})
