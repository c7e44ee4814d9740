/*
 * Checks one task's stored conversation against small fake stores. Each test builds a
 * conversation, feeds it a record, a shop or a list of items, and reads back what was stored or
 * what the next prompt would begin with. The fakes accept a record, refuse it or throw, which are
 * the outcomes that `write` tells apart.
 */
import { expect, test, vi } from 'vitest'
import { RESUME_HEAD, RESUME_TAIL } from '../sessions/resume-context.js'
import type { ConversationRecord } from '../shared/tasks.js'
import { createTaskConversation } from './task-conversation.js'

test('a conversation stays with the shop of its first request, whatever the web app shows later', () => {
  // Hands the record back as stored, so after `save` the pin is read from the stored tenant and no
  // longer from the shop kept in memory.
  const store = {
    save: (record: object) => ({ saved: true as const, record: record as ConversationRecord }),
    setReadOutside() {},
  }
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

test('what could not be saved is saved again, at the latest when the task closes', () => {
  // Faked before the first save, so that the 10-second retry timer runs on this clock.
  vi.useFakeTimers()
  const saved: unknown[] = []
  const notices: string[] = []
  let isFull = true
  const store = {
    setReadOutside() {},
    save(record: object) {
      if (isFull) throw new Error('ENOSPC')
      saved.push((record as ConversationRecord).items.length)
      return { saved: true as const, record: record as ConversationRecord }
    },
  }
  const conversation = createTaskConversation(store, { id: 'a-1', notice: (text) => notices.push(text) }, null)
  // Replaces the whole list, since `from` is left out and counts as 0: `say(2)` leaves two items,
  // not three.
  const say = (count: number) => {
    const items = Array.from({ length: count }, (_, index) => ({ id: `i${index}`, kind: 'user', text: '쿠폰' }))
    return conversation.save({ id: 'a-1', items }, {} as never)
  }
  expect(say(1)).toEqual({ saved: false })
  vi.advanceTimersByTime(10_000)
  // The retry at 10 s has failed too and set a new timer. With room again, the one at 20 s stores
  // the item and says so.
  isFull = false
  vi.advanceTimersByTime(10_000)
  expect([saved, notices.at(-1)]).toEqual([[1], '대화를 저장했어요.'])
  isFull = true
  say(2)
  isFull = false
  // Writes at once what `say(2)` could not, and clears the timer that was waiting to do it.
  conversation.dispose({ isDeleted: false })
  vi.useRealTimers()
  expect(saved).toEqual([1, 2])
})

test.each([
  ['create_crm_coupon', '앱이 꺼져서 여기서 끊겼어요. 하던 일은 처리됐을 수 있으니 결과를 먼저 확인해 주세요.'],
  ['get_sales_report', '앱이 꺼져서 여기서 끊겼어요.'],
])('a turn that was cut off during %s says so, also to the agent, once', (toolName, text) => {
  const call = { id: 'c', title: `렌필드 · ${toolName}`, toolName, toolKind: 'other', status: 'in_progress' }
  const items = [
    { id: 'i1', kind: 'user', text: '쿠폰 확정', running: true },
    { id: 'i2', kind: 'tools', calls: [call], startedAt: 1, endedAt: null },
  ]
  const store = { save: () => ({ saved: false as const }), setReadOutside() {} }
  const record = { id: 'a-1', items } as unknown as ConversationRecord
  const conversation = createTaskConversation(store, { id: 'a-1', notice() {} }, record)
  expect(conversation.record()?.items.slice(-1)).toEqual([{ id: 'i3', kind: 'note', text }])
  // No summary was asked for, so the text comes from the reminder alone; the first call empties
  // it.
  expect([conversation.takeResumeContext('다음은?'), conversation.takeResumeContext('다음은?')]).toEqual([
    expect.stringContaining(text),
    '',
  ])
})

test.each(['handOver', 'summarize'] as const)(
  'a summary by %s has what was said before the request that it precedes, and nothing that still waits',
  (way) => {
    const store = { save: () => ({ saved: false as const }), setReadOutside() {} }
    const conversation = createTaskConversation(store, { id: 'a-1', notice() {} }, null)
    // The last answer is i2. After it, i3 and i4 repeat the request and are dropped, while i1
    // stays despite the same text. i5 differs from the request, so that comparison keeps it: it
    // has to be left out because it still waits.
    const items = [
      { id: 'i1', kind: 'user', text: '계속' },
      { id: 'i2', kind: 'agent', markdown: '했어요.' },
      { id: 'i3', kind: 'user', text: '계속' },
      { id: 'i4', kind: 'user', text: '계속', running: true },
      { id: 'i5', kind: 'user', text: '쿠폰도 만들어 줘', tag: '대기' },
    ]
    conversation.save({ id: 'a-1', items }, {} as never)
    conversation[way]()
    expect(conversation.takeResumeContext('계속').split('\n')).toEqual([
      RESUME_HEAD,
      '사용자: 계속',
      '에이전트: 했어요.',
      RESUME_TAIL,
    ])
  },
)
