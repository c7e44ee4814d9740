import { expect, test } from 'vitest'
import type { ConversationRecord } from '../shared/tasks.js'
import { createTaskConversation } from './task-conversation.js'

test('a conversation stays with the shop of its first request, whatever the web app shows later', () => {
  const store = { save: (record: object) => ({ saved: true as const, record: record as ConversationRecord }) }
  const conversation = createTaskConversation(store, { id: 'a-1', notice() {} }, null)
  const [first, other] = [
    { tenantId: '7', name: '7번몰' },
    { tenantId: '90', name: '90번몰' },
  ]
  conversation.pinShop(first)
  conversation.pinShop(other)
  expect(conversation.pinnedShop()).toEqual(first)

  conversation.save({ id: 'a-1', items: [{ id: '1', kind: 'user', text: '쿠폰' }] }, {} as never)
  conversation.pinShop(other)
  expect(conversation.pinnedShop()).toEqual(first)
  expect(conversation.record()).toMatchObject({ tenantId: '7', tenantName: '7번몰' })
})
