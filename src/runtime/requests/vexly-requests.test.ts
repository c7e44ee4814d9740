/*
 * Checks what `hub.toVexly` hands to the hub, using a real conversation and a fake hub. The first
 * half covers which messages are chosen, the second the size limit.
 */
import { expect, test, vi } from 'vitest'
import type { TranscriptItem } from '../../shared/transcript.js'
import { createTaskConversation } from '../task-conversation.js'
import { handleVexlyRequests } from './vexly-requests.js'

test("only the present member's part goes to Vexly, without what no agent has got", async () => {
  const said = (id: string, text: string, tag?: string): TranscriptItem => ({ id, kind: 'user', text, tag })
  // The stored item belongs to member '1'. Saving is stubbed, so the conversation lives in memory
  // only.
  const conversation = createTaskConversation(
    { save: () => ({ saved: false }), setReadOutside() {} },
    { id: 'a-1', notice() {} },
    { id: 'a-1', items: [said('1', '박민준 님께 답장')], memberId: '1' } as never,
  )
  // From here on member '2' is present, which is why the first message is missing from the
  // expected call.
  conversation.enterMember('2')
  conversation.takeOver()
  // The change has dropped a message that was waiting.
  const items = [
    said('2', '캠페인 멈춰줘', '취소'),
    said('3', '이번 주 매출'),
    said('4', '지난주도', '끼어들기'),
    said('5', '모두에게 보내 줘', '취소'),
    said('6', '쿠폰도', '대기'),
  ]
  conversation.save({ id: 'a-1', items, from: 1 }, {} as never)

  const handlers = new Map<string, () => Promise<unknown>>()
  const sendToVexly = vi.fn(async () => ({ id: 'v1' }))
  // An empty hub status has no role, so the rule that customers need a shop doesn't apply.
  const parts = {
    task: { id: 'a-1' },
    requests: { handle: (name: string, handler: () => Promise<unknown>) => handlers.set(name, handler) },
    conversation,
    shop: { member: () => ({ hub: { sendToVexly }, hubStatus: () => ({}) }), current: () => ({ tenantId: 't' }) },
  }
  handleVexlyRequests({ conversations: { head: () => null } } as never, parts as never)
  expect(await handlers.get('hub.toVexly')!()).toEqual({ ok: true, id: 'v1' })
  // Of messages 2 to 6 only 3 and 4 remain: 2 and 5 are tagged as cancelled, 6 as waiting. The
  // title comes from the first one left.
  expect(sendToVexly).toHaveBeenCalledWith({
    title: '이번 주 매출',
    messages: [
      { role: 'user', text: '이번 주 매출' },
      { role: 'user', text: '지난주도' },
    ],
    tenantId: 't',
  })

  // The hub refuses what is too large.
  const answers = Array.from({ length: 300 }, (_, turn) => ({
    id: `a${turn}`,
    kind: 'agent',
    markdown: '답'.repeat(3_000),
  }))
  // 300 answers of 3,000 three-byte characters make 2,700,000 bytes, well above the 1,048,576
  // allowed below, so the test passes only if messages are trimmed.
  conversation.save({ id: 'a-1', items: answers, from: 3 }, {} as never)
  await handlers.get('hub.toVexly')!()
  expect(Buffer.byteLength(JSON.stringify(sendToVexly.mock.lastCall))).toBeLessThan(2 ** 20)
})
