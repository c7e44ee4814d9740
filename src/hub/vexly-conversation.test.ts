/*
 * Checks the conversion from Vexly's messages to a record and back, and that none results without
 * a message from the user.
 */
import { expect, test } from 'vitest'
import { fromVexlyRecord, toVexlyMessages } from './vexly-conversation.js'

test('only what the user and the agent said travels, in both directions', () => {
  const said = [
    { role: 'user', text: '예산 올려 줘 ' },
    { role: 'assistant', text: '올렸어요' },
  ]
  const messages = [{ role: 'system', text: '규칙' }, said[0], { role: 'user', text: '  ' }, null, said[1]]
  const record = fromVexlyRecord({ id: 'a', title: ` 메타\n ${'😀'.repeat(80)}`, messages })!
  // The title is cut to 70 characters, not UTF-16 units: `메타 ` takes 3, which leaves 67 emoji.
  expect([record.customTitle, record.items.map(({ id }) => id)]).toEqual([
    `벡슬리: 메타 ${'😀'.repeat(67)}`,
    ['n1', 'n2'],
  ])
  expect(toVexlyMessages([{ kind: 'thought', text: '음' }, ...record.items])).toEqual(said)
  expect(fromVexlyRecord({ id: 'a', messages: [said[1]] })).toBeNull()
})
