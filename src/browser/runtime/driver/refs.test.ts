/*
 * Exercises the ref table with hand-made elements and no page: dropped refs stay dropped, and
 * twins are remembered.
 */
import { expect, test } from 'vitest'
import { createRefTable, nodeOf } from './refs.js'

const elementOf = (sessionId: string) => {
  const frame = { frameId: sessionId, sessionId, documentId: '', url: '', owners: [] }
  return { role: 'button', name: '보류', backendNodeId: 7, frame, url: '' }
}

// Both elements have node 7, but `nodeOf` puts the session id before it, so the drop meets only
// the button.
test('a used-up reference finds no other order, also below a frame whose nodes have the same numbers', () => {
  const refs = createRefTable()
  const button = elementOf('')
  const inFrame = { ...elementOf('advertisement'), name: '보기' }
  const [seen, kept] = [button, inFrame].map(refs.begin(1))
  refs.drop((element) => nodeOf(element) === nodeOf(button))

  expect([inFrame, button].map(refs.begin(1))[0]).toBe(kept)
  expect(refs.get(seen!)).toBeUndefined()
})

// The second look holds just `first`; the mark comes from its stored entry.
test('an element that once had a twin never counts as the only one of its name', () => {
  const refs = createRefTable()
  const [first, second] = [elementOf(''), { ...elementOf(''), backendNodeId: 8 }]
  const [ref] = [first, second].map(refs.begin(1))
  expect([first].map(refs.begin(1))).toEqual([ref])
  expect(refs.get(ref!)).toMatchObject({ hasTwin: true })
})
