import { expect, test, vi } from 'vitest'
import type { TranscriptItem } from '../../shared/transcript.js'
import { createTaskConversation } from '../task-conversation.js'
import { handleVexlyRequests } from './vexly-requests.js'

test("a conversation that changed hands takes only the present member's part to Vexly", async () => {
  const said = (id: string, text: string): TranscriptItem => ({ id, kind: 'user', text })
  const conversation = createTaskConversation(
    { save: () => ({ saved: false }), setReadOutside() {} },
    { id: 'a-1', notice() {} },
    { id: 'a-1', items: [said('1', '박민준 님께 답장')], memberId: '1' } as never,
  )
  conversation.enterMember('2')
  conversation.takeOver()
  // The change has dropped a message that was waiting.
  const unsent: TranscriptItem = { id: '2', kind: 'user', text: '캠페인 멈춰줘', tag: '취소' }
  conversation.save({ id: 'a-1', items: [unsent, said('3', '이번 주 매출')], from: 1 }, {} as never)

  const handlers = new Map<string, () => Promise<unknown>>()
  const sendToVexly = vi.fn(async () => ({ id: 'v1' }))
  const parts = {
    task: { id: 'a-1' },
    requests: { handle: (name: string, handler: () => Promise<unknown>) => handlers.set(name, handler) },
    conversation,
    shop: { member: () => ({ hub: { sendToVexly }, hubStatus: () => ({}) }), current: () => ({ tenantId: 't' }) },
  }
  handleVexlyRequests({ conversations: { head: () => null } } as never, parts as never)
  expect(await handlers.get('hub.toVexly')!()).toEqual({ ok: true, id: 'v1' })
  expect(sendToVexly).toHaveBeenCalledWith({
    title: '이번 주 매출',
    messages: [{ role: 'user', text: '이번 주 매출' }],
    tenantId: 't',
  })
})
