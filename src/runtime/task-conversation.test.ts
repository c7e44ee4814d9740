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
  conversation.workFor(other)
  expect(conversation.pinnedShop()).toBeNull()
  conversation.workFor(first)
  conversation.keepShop()
  conversation.workFor(other)
  expect(conversation.pinnedShop()).toEqual(first)

  conversation.save({ id: 'a-1', items: [{ id: '1', kind: 'user', text: '쿠폰' }] }, {} as never)
  conversation.keepShop()
  expect(conversation.pinnedShop()).toEqual(first)
  expect(conversation.record()).toMatchObject({ tenantId: '7', tenantName: '7번몰' })
})

test('a conversation whose first request found no shop stays with the first one that it learns of', () => {
  const conversation = createTaskConversation({ save: () => ({ saved: false }) }, { id: 'a-1', notice() {} }, null)
  conversation.keepShop()
  for (const tenantId of ['7', '90']) conversation.workFor({ tenantId, name: null })
  expect(conversation.pinnedShop()?.tenantId).toBe('7')
})
