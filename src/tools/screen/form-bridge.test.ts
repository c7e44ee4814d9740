/*
 * Runs the bridge against a fake form inside a node:vm context, so the page functions, which the
 * bridge sends as source text, really execute without a browser. Each test gets its own bridge and
 * page from `open`, then changes the shared `state`, `window` or `page` objects to imitate the
 * user or the app, and checks `seen` or `form.end` to learn what reached the form.
 */
import { createContext, runInContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { ABORTED, BUSY, createFormBridge, END_SUMMARY, NO_BRIDGE } from './form-bridge.js'

const write = (fieldId: string) => ({ kind: 'set_field', fieldId, value: 1 }) as const

/** A page whose form returns the result of `onAction`, or success by default. */
function open(onAction: (fieldId: string) => unknown = () => {}, timeoutMs?: number) {
  const seen: string[] = []
  const state = { phase: 'driving', abortRequested: false }
  const form = {
    screenId: 'wizard',
    manifest: () => ({}),
    state: () => state,
    end: vi.fn(),
    execute({ fieldId = 'read' }) {
      // A whole-form read carries no fieldId, so it is logged as 'read' and shows up beside the
      // writes.
      seen.push(fieldId)
      // Null or undefined becomes a success, while a returned promise keeps the action running in
      // the page.
      return onAction(fieldId) ?? { ok: true }
    },
  }
  const window = { __WF_POSSESSION__: form }
  const page = createContext({ window, performance: { timeOrigin: 1 }, location: { href: '/new' } })
  // The copy keeps the bridge from holding the page's live objects, so a later change to `state`
  // is seen only by asking again.
  const evaluate = async (expression: string) => structuredClone(await runInContext(expression, page))
  return { bridge: createFormBridge({ evaluate }, { timeoutMs }), seen, state, form, window, page }
}

test('closes the panel once, and only after a turn that wrote', async () => {
  const { bridge, form } = open()
  await bridge.execute({ kind: 'read' })
  await bridge.endTurn()
  expect(form.end).not.toHaveBeenCalled()
  // Left pending on purpose: `endTurn` has to wait for this write before it ends the form.
  void bridge.execute(write('a'))
  await bridge.endTurn()
  await bridge.endTurn()
  expect(form.end.mock.calls).toEqual([[END_SUMMARY]])
})

test("the user's stop holds for the rest of the turn", async () => {
  const { bridge, state, seen, form } = open()
  await bridge.execute(write('a'))
  // The write of 'a' has already succeeded, so the bridge can learn of this stop only from the
  // state it reads before 'b'.
  Object.assign(state, { phase: 'error', abortRequested: true })
  expect(await bridge.execute(write('b'))).toEqual({ ok: false, error: ABORTED })
  await bridge.endTurn()
  // The new turn starts with no write recorded, so the old stop still in `state` is not consulted.
  await bridge.execute(write('c'))
  expect([seen, form.end.mock.calls]).toEqual([['a', 'c'], []])
})

test('an action that outlives its limit keeps the next away until it ends', async () => {
  let finish = (_result: object) => {}
  const slow = new Promise((resolve) => (finish = resolve))
  const { bridge } = open((fieldId) => (fieldId === 'slow' ? slow : null), 20)
  await expect(bridge.execute(write('slow'))).rejects.toThrow('응답이 없어요.')
  // The caller's wait is over, but the page still runs the slow action, so the bridge stays busy.
  expect(await bridge.execute(write('a'))).toEqual({ ok: false, error: BUSY })
  finish({ ok: true })
  // Polls because the busy flag clears a little after the promise resolves; refused tries never
  // touch the form.
  await expect.poll(() => bridge.execute(write('a'))).toEqual({ ok: true })
})

test.each<[string, (rig: ReturnType<typeof open>) => unknown]>([
  ['another form object', ({ window, form }) => (window.__WF_POSSESSION__ = { ...form })],
  ['the form was removed', ({ window }) => Object.assign(window, { __WF_POSSESSION__: undefined })],
  ['another document', ({ page }) => (page.performance.timeOrigin = 2)],
  ['another address', ({ page }) => (page.location.href = '/other')],
  ['a stop', ({ state }) => Object.assign(state, { phase: 'error', abortRequested: true })],
])('a batch writes nothing after %s', async (_, change) => {
  // The change happens inside the first write, after its binding check has passed, so 'a'
  // completes and 'b' is the first to be refused.
  const rig = open(() => void change(rig))
  const result = await rig.bridge.setFields([write('a'), write('b')], async () => {})
  expect(result).toMatchObject({ ok: false, completed: [{ fieldId: 'a' }], failure: { index: 1, fieldId: 'b' } })
  // NO_BRIDGE would tell the agent to go on with the screen tools in the middle of a batch.
  expect(result.failure?.error).not.toBe(NO_BRIDGE)
  // The closing read of the batch is refused as well, or 'read' would follow 'a'.
  expect(rig.seen).toEqual(['a'])
})
