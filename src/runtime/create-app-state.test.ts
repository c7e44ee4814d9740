/*
 * Applies five patches in a row to one state holder and checks each snapshot, so the order of the
 * list matters: a patch starts from what the one before left.
 */
import { expect, test } from 'vitest'
import { createAppState } from './create-app-state.js'

test('a change merges one level deep into a new snapshot', () => {
  interface State {
    vendor: string
    list: number[]
    agent: { status: string; error?: string | null; detail?: object } | null
  }
  const seen: State[] = []
  const state = createAppState<State>(
    { vendor: 'claude', list: [1], agent: { status: 'idle', error: '실패' } },
    (next) => seen.push(next),
  )
  const first = state.get()
  // Each pair is a patch and the fields expected after it. `detail` goes from `{ a: 1 }` to `{ b:
  // 2 }` without keeping `a`, because merging stops one level down.
  const changes: [Parameters<typeof state.set>[0], Partial<State>][] = [
    [{ agent: { status: 'ready' } }, { agent: { status: 'ready', error: '실패' } }],
    [
      { agent: { error: undefined, detail: { a: 1 } } },
      { agent: { status: 'ready', error: undefined, detail: { a: 1 } } },
    ],
    [
      { agent: { detail: { b: 2 } }, list: [2] },
      { agent: { status: 'ready', error: undefined, detail: { b: 2 } }, list: [2] },
    ],
    [{ agent: null }, { agent: null }],
    [{ agent: { status: 'idle' } }, { agent: { status: 'idle' } }],
  ]
  for (const [patch, expected] of changes) {
    const before = state.get()
    state.set(patch)
    // The strict comparison tells a key holding `undefined` from a missing key.
    expect(state.get()).toStrictEqual({ ...before, ...expected })
    expect(seen.at(-1)).toBe(state.get())
  }
  expect(seen).toHaveLength(changes.length)
  expect(first).toStrictEqual({ vendor: 'claude', list: [1], agent: { status: 'idle', error: '실패' } })
})
