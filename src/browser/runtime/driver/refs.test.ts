import { expect, test } from 'vitest'
import { createRefTable, nodeOf } from './refs.js'

const elementOf = (sessionId: string) => {
  const frame = { frameId: sessionId, sessionId, documentId: '', url: '', owners: [] }
  return { role: 'button', name: '보류', backendNodeId: 7, frame }
}

test('a used-up reference finds no other order, also below a frame whose nodes have the same numbers', () => {
  const refs = createRefTable()
  const look = (...elements: ReturnType<typeof elementOf>[]) => {
    const { issue, issued } = refs.begin(1, '')
    const names = elements.map(issue)
    refs.replace(issued)
    return names
  }
  const button = elementOf('')
  const [seen] = look(button)
  refs.others.add(nodeOf(button))
  refs.drop((element) => refs.others.has(nodeOf(element)))

  look({ ...elementOf('advertisement'), name: '보기' }, button)
  expect(refs.get(seen!)).toBeUndefined()
  expect(refs.identityOf(seen!)).toMatchObject({ hasTwin: true })
})
