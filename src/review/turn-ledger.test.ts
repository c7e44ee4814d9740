/*
 * Checks the turn ledger against real files in a temporary folder that is new for each test. Turns
 * go through `begin`, `observe` and `end` for a conversation called `c`, and the results are read
 * from the returned turn, from `c.json` or from the folder's listing. A second ledger on the same
 * folder plays a restarted app or another running copy, since the two share nothing but the files.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { AgentUpdate } from '../shared/sessions.js'
import type { LedgerTurn } from './ledger-turn.js'
import { createTurnLedger, type TurnLedger } from './turn-ledger.js'

let dir: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'ledger-'))
})
afterEach(() => rmSync(dir, { recursive: true }))

const call = (toolCallId: string, title: string, kind: string, rawInput: unknown = null, rawOutput?: unknown) =>
  ({
    sessionUpdate: 'tool_call',
    toolCallId,
    title,
    kind,
    status: 'pending',
    rawInput,
    rawOutput,
    locations: [],
  }) satisfies AgentUpdate

/**
 * Runs one complete turn. `end` returns null only when no turn is open, which `begin` has just
 * ruled out for this id.
 */
function record(ledger: TurnLedger, ...updates: AgentUpdate[]) {
  ledger.begin('c', { userText: '요청' })
  for (const update of updates) ledger.observe('c', { update })
  return ledger.end('c', { stopReason: 'end_turn' })!
}
const stored = (): { turns: LedgerTurn[] } => JSON.parse(readFileSync(join(dir, 'c.json'), 'utf8'))
const idsOf = (turns: LedgerTurn[]) => turns.map(({ turnId }) => turnId).join()

it('stores what a turn did, without images and with the end of a long output', () => {
  const text = { type: 'text', text: '했어요.' } as const
  record(
    createTurnLedger({ dir, now: () => 7 }),
    call('1', 'Bash', 'execute', [text, { type: 'image', data: 'AAAA' }]),
    { sessionUpdate: 'tool_call_update', toolCallId: '1', status: 'completed', rawOutput: `${'x'.repeat(50_000)}끝` },
    { sessionUpdate: 'agent_message_chunk', content: text },
  )
  // The long output is cut as JSON text, so its quotes count: a quote and 7,990 letters, the 9
  // characters of the marker, then 3,998 letters, the last character and a quote make 12,000.
  const output = `"${'x'.repeat(7_990)}…(중간 생략)…${'x'.repeat(3_998)}끝"`
  const calls = [{ id: '1', title: 'Bash', kind: 'execute', status: 'completed', input: [text], output }]
  const turn = { turnId: 't1', userText: '요청', answer: '했어요.', stopReason: 'end_turn', startedAt: 7, endedAt: 7 }
  // Comparing the raw text also fixes the order of the keys, and shows that an undefined `cwd`
  // leaves no key behind.
  expect(readFileSync(join(dir, 'c.json'), 'utf8')).toBe(
    JSON.stringify({ seq: 1, checkpoint: null, turns: [{ ...turn, calls, mutating: true }] }),
  )
  if (process.platform !== 'win32') expect(statSync(join(dir, 'c.json')).mode & 0o777).toBe(0o600)
})

it('judges each call by what is known of it last, also beyond those that it stores', () => {
  const ledger = createTurnLedger({ dir })
  // The ids run from 0 to 200, so call 200 is the one beyond the 200 that are stored. Its later
  // change to `execute` must still mark the turn as mutating.
  const reads = Array.from({ length: 201 }, (_, index) => call(`${index}`, 'Read', 'read'))
  const late = record(ledger, ...reads, { sessionUpdate: 'tool_call_update', toolCallId: '200', kind: 'execute' })
  expect([late.calls.length, late.mutating]).toEqual([200, true])
  const todos = call('1', '할 일', 'think', { todos: [] })
  expect(record(ledger, todos, { sessionUpdate: 'tool_call_update', toolCallId: '1' }).mutating).toBe(false)
  const wrapped = call('1', 'wrenfield_wrenfield_execute_tool', 'other', {})
  const change = { sessionUpdate: 'tool_call_update', toolCallId: '1' } as const
  // The wrapper's title says nothing about the effect, so the name in the input decides. The last
  // update has no input and must not erase that name.
  const runs = (name: string) => record(ledger, wrapped, { ...change, rawInput: { name } }, change).mutating
  expect([runs('get_sales_report'), runs('create_crm_coupon')]).toEqual([false, true])
})

it('gives the turns after the checkpoint, also to another copy of the app', () => {
  const [ledger, other] = [createTurnLedger({ dir, maxTurns: 3 }), createTurnLedger({ dir, maxTurns: 3 })]
  // The copies take turns writing, so each must notice the other's file and reload it, or ids
  // would repeat. Four turns with room for three leave t2 to t4.
  for (const copy of [ledger, other, ledger, other]) record(copy)
  expect(idsOf(ledger.turnsAfterCheckpoint('c'))).toBe('t2,t3,t4')
  ledger.setCheckpoint('c', 't2')
  // With the checkpoint at t2, t3 gives one turn and t2 gives none. t1 has been dropped, so it
  // counts as unknown and also gives none.
  expect(['t3', 't2', 't1'].map((id) => idsOf(other.turnsAfterCheckpoint('c', id)))).toEqual(['t3', '', ''])
  expect(ledger.begin('../c')).toBeNull()
})

// Each turn carries about 2,400 bytes of detail: 900 for the input, and 1,500 for 500 Korean
// letters of three bytes each. Old outputs go first, then old inputs, then whole old turns. The
// newest turn loses its own detail last, but stays.
it.each([
  [9_500, 'io io io'],
  [7_500, 'i- io io'],
  [4_500, '-- i- io'],
  [2_700, 'io'],
  [1_000, '--'],
])('fits a file into %i bytes by giving up old detail first', (maxBytes, expected) => {
  const ledger = createTurnLedger({ dir, maxBytes })
  for (let count = 0; count < 3; count++) record(ledger, call('1', 'x', 'other', 'i'.repeat(900), '가'.repeat(500)))
  const kept = stored().turns.map(({ calls: [one] }) => (one?.input ? 'i' : '-') + (one?.output ? 'o' : '-'))
  expect(kept.join(' ')).toBe(expected)
  expect(statSync(join(dir, 'c.json')).size).toBeLessThanOrEqual(maxBytes)
  // Only the file is reduced. The ledger that recorded the turns still holds the oldest output in
  // full.
  expect(ledger.turnsAfterCheckpoint('c')[0]?.calls[0]?.output).toHaveLength(500)
})

it('knows of a turn that a crash has cut off, with the call that was still open', () => {
  const ledger = createTurnLedger({ dir })
  record(ledger)
  ledger.begin('c', { userText: '쿠폰 만들어줘', cwd: '/shop' })
  ledger.observe('c', {
    update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: '만들게요.' } },
  })
  ledger.observe('c', { update: call('1', 'create_crm_coupon', 'other', {}) })
  ledger.observe('c', { update: { sessionUpdate: 'tool_call_update', toolCallId: '1', rawInput: { name: '봄' } } })

  const next = createTurnLedger({ dir })
  // The cut-off turn was t2, though `c.json` still says 1. Its id is recovered before the next
  // turn gets a number, which is therefore t3.
  expect(record(next).turnId).toBe('t3')
  const [, cut] = createTurnLedger({ dir }).turnsAfterCheckpoint('c')
  const calls = [{ id: '1', status: 'pending', input: { name: '봄' }, output: null }]
  const turn = { turnId: 't2', userText: '쿠폰 만들어줘', answer: '만들게요.', stopReason: 'interrupted', cwd: '/shop' }
  expect(cut).toMatchObject({ ...turn, calls })
  expect(readdirSync(dir)).toEqual(['c.json'])
})

it('survives a kill during a write, keeps a damaged file, and removes all with the conversation', () => {
  record(createTurnLedger({ dir }))
  writeFileSync(join(dir, 'c.json.tmp'), '{"seq":2,"checkp')
  expect(record(createTurnLedger({ dir })).turnId).toBe('t2')
  // An unreadable file counts as empty, and is set aside before the next save would overwrite it.
  writeFileSync(join(dir, 'c.json'), '{"seq":')
  const ledger = createTurnLedger({ dir })
  record(ledger)
  expect(readdirSync(dir)).toEqual(['c.json', 'c.json.damaged-1'])
  ledger.remove('c')
  expect(readdirSync(dir)).toEqual([])
})
